// Holds files back right before they get their names, until all of them are made. So a disk that is full, or a file that
// cannot be read, stops a plan before anybody sees a trace of it.

export interface Write {
  file: string;
  write(): Promise<unknown>;
}

export type Turns = ReturnType<typeof createTurns>;

export function createTurns() {
  const gates = new Map<string, { reached(): void; opened: Promise<void> }>();

  return {
    /** For the writer of the file. A file that has no turn passes. */
    async pass(file: string): Promise<void> {
      gates.get(file)?.reached();
      await gates.get(file)?.opened;
    },
    /** Makes one file after another. Then `letPass` gives each its name, in the same order, and may stop there. */
    async take(
      writes: readonly Write[],
      letPass: (at: number, pass: () => Promise<unknown>) => Promise<unknown>,
    ): Promise<void> {
      const made: { open(): void; stop(error: unknown): void; done: Promise<unknown> }[] = [];
      try {
        for (const { file, write } of writes) {
          const [reached, opened] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
          gates.set(file, { reached: reached.resolve, opened: opened.promise });
          opened.promise.catch(() => {});
          const done = write();
          made.push({ open: opened.resolve, stop: opened.reject, done });
          await Promise.race([reached.promise, done]);
        }
        for (const [at, { open, done }] of made.entries()) {
          await letPass(at, () => {
            open();
            return done;
          });
        }
      } catch (error) {
        for (const { stop } of made) stop(error);
        await Promise.allSettled(made.map(({ done }) => done));
        throw error;
      }
    },
  };
}
