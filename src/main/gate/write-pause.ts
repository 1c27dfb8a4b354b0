// Holds the library still while it changes its place: writes under way are waited for, and new ones are refused.
// They are counted here because waiting on the lineage locks, which nest, would deadlock.

export function createWritePause() {
  const underWay = new Set<Promise<unknown>>();
  let pauses = 0;

  async function count<T>(write: Promise<T>): Promise<T> {
    underWay.add(write);
    try {
      return await write;
    } finally {
      underWay.delete(write);
    }
  }

  async function withoutWrites<T>(work: () => Promise<T>): Promise<T> {
    pauses++;
    try {
      await Promise.allSettled(underWay);
      return await work();
    } finally {
      pauses--;
    }
  }

  return { isPaused: () => pauses > 0, count, withoutWrites };
}
