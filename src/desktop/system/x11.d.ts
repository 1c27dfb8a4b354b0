// The little that we use of a library that brings no types.

declare module 'x11' {
  interface Client {
    QueryPointer(window: number, done: (error: Error | null, at: { rootX: number; rootY: number }) => void): void;
    terminate(): void;
    on(event: 'error', run: (error: Error) => void): void;
  }
  interface Server {
    client: Client;
    screen: [{ root: number }];
  }
  const x11: {
    createClient(options: { display: string }, done: (error: Error | null, server: Server) => void): Client;
  };
  export default x11;
}
