/** The part of the X display client that the windows need. */
declare module 'x11' {
  // One shape for all events: the name tells which it is, and the optional members are there only
  // for events that carry them, such as the atom of a changed property.
  export interface XEvent {
    name: string;
    wid: number;
    x?: number;
    y?: number;
    width?: number;
    height?: number;
    atom?: number;
  }
  export interface XClient {
    /**
     * With onlyExisting false the server makes an atom for a name that has none yet.
     */
    InternAtom(onlyExisting: boolean, name: string, reply: (error: Error | null, atom: number) => void): void;
    QueryTree(window: number, reply: (error: Error | null, tree: { children: number[] }) => void): void;
    /**
     * Offset and words count units of four bytes, not bytes. A remove of 0 leaves the property in
     * place.
     */
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      words: number,
      reply: (error: Error | null, property: { data: Buffer }) => void,
    ): void;
    /**
     * Turns a point of one window into the coordinates of another. From a window to the root, 0, 0
     * gives the window's place on the screen.
     */
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      reply: (error: Error | null, place: { destX: number; destY: number }) => void,
    ): void;
    QueryPointer(
      window: number,
      reply: (error: Error | null, pointer: { rootX: number; rootY: number }) => void,
    ): void;
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      bits: number,
      values: number[] | Buffer,
    ): void;
    DeleteProperty(window: number, name: number): void;
    /**
     * The mask replaces the one this client set before, so all wanted events have to be named
     * together.
     */
    ChangeWindowAttributes(window: number, attributes: { eventMask: number }): void;
    /**
     * What is left out keeps its present value.
     */
    ConfigureWindow(
      window: number,
      to: { x?: number; y?: number; width?: number; height?: number; stackMode?: number },
    ): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    SetInputFocus(window: number, revertTo: number): void;
    /**
     * The event is the finished message of 32 bytes, which the caller builds.
     */
    SendEvent(window: number, propagate: boolean, eventMask: number, event: Buffer): void;
    GetImage(
      format: number,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      reply: (error: Error | null, image: { data: Buffer }) => void,
    ): void;
    GetInputFocus(reply: (error: Error | null, focus: { focus: number }) => void): void;
    require(extension: string, reply: (error: Error | null, extension: unknown) => void): void;
    on(event: 'event', listener: (event: XEvent) => void): void;
    on(event: 'error' | 'end', listener: (error?: Error) => void): void;
    terminate(): void;
  }
  interface X11 {
    /**
     * The client is returned at once, while the screens come only with ready. Errors of the
     * connection can thus be listened for before it stands.
     */
    createClient(
      options: { display?: string },
      ready: (error: Error | null, display: { client: XClient; screen: { root: number }[] }) => void,
    ): XClient;
    eventMask: Record<string, number>;
  }
  const x11: X11;
  export default x11;
}
