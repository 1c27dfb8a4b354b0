// A promise for a library that answers through a callback, error first.

/** The callback returns true, which tells the X11 library that the error has been dealt with. */
export function calledBack<Answer = void>(
  ask: (done: (error: Error | null, answer: Answer) => true) => void,
): Promise<Answer> {
  return new Promise((resolve, reject) =>
    ask((error, answer) => {
      if (error) reject(error);
      else resolve(answer);
      return true;
    }),
  );
}
