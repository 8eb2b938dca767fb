/** The text as a URL, or null. Not by `URL.canParse`: once compiled, it refuses hosts with letters such as "é". */
export function parsedUrl(text: string, base?: string): URL | null {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}
