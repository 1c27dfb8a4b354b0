// Node's fetch gives up when an answer does not begin within five minutes, which a model may well need.

interface Dispatcher {
  dispatch(options: object, handler: unknown): boolean;
}

/** Under this name Node keeps what sends its requests, and with it the system's proxy. */
const SENDER = Symbol.for('undici.globalDispatcher.1');

/** An option for fetch: how many milliseconds an answer may take to begin, and to go on after a pause. */
export function waitingFor(ms: number): object {
  const dispatcher: Dispatcher = {
    dispatch(options, handler) {
      const sender: Dispatcher = Reflect.get(globalThis, SENDER);
      return sender.dispatch({ ...options, headersTimeout: ms, bodyTimeout: ms }, handler);
    },
  };
  return { dispatcher };
}
