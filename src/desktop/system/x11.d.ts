// The little that we use of a library that brings no types.

declare module 'x11' {
  /** A callback that returns true has dealt with the error, which is then no event of the client. */
  export type Done<Answer = void> = (error: Error | null, answer: Answer) => unknown;

  export interface CursorImage {
    x: number;
    y: number;
    width: number;
    height: number;
    xhot: number;
    yhot: number;
    /** Blue, green, red and alpha, the colours already multiplied by it. */
    cursorImage: Buffer;
  }

  export interface XEvent {
    name: string;
    keycode: number;
    /** The modifiers and mouse buttons that were down. */
    buttons: number;
    time: number;
  }

  export interface Client {
    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void;
    GetProperty(
      remove: 0,
      window: number,
      atom: number,
      type: 0,
      from: 0,
      longs: number,
      done: Done<{ data: Buffer }>,
    ): void;
    ChangeProperty(mode: 0, window: number, atom: number, type: number, format: 32, data: Buffer): void;
    GetGeometry(window: number, done: Done<{ width: number; height: number }>): void;
    TranslateCoordinates(from: number, to: number, x: 0, y: 0, done: Done<{ destX: number; destY: number }>): void;
    GetImage(
      format: 2,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Done<{ depth: number; data: Buffer }>,
    ): void;
    QueryPointer(window: number, done: Done<{ rootX: number; rootY: number }>): void;
    GetKeyboardMapping(first: number, count: number, done: Done<number[][]>): void;
    GrabKey(
      window: number,
      ownerEvents: 0,
      modifiers: number,
      keycode: number,
      pointerMode: 1,
      keyboardMode: 1,
      done: Done,
    ): void;
    UngrabKey(window: number, keycode: number, modifiers: number, done: Done): void;
    SendClientMessage(to: number, about: number, type: number, format: 32, data: number[], done: Done): void;
    require(extension: 'fixes', done: Done<{ GetCursorImage(done: Done<CursorImage>): void }>): void;
    terminate(): void;
    on(event: 'error', run: (error: Error) => void): void;
    on(event: 'end', run: () => void): void;
    on(event: 'event', run: (event: XEvent) => void): void;
  }

  export interface Server {
    client: Client;
    screen: [{ root: number }];
    min_keycode: number;
    max_keycode: number;
  }

  const x11: {
    createClient(options: { display?: string; shm?: boolean }, done: Done<Server>): Client;
  };
  export default x11;
}
