/** Style sheets that the build puts into the page's script as texts. */
declare module '*.css' {
  const text: string;
  export default text;
}
