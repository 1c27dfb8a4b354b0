/** Waits for `work`, but no longer than `ms`; answers whether it ended in time, well or badly. */
export async function within(ms: number, work: Promise<unknown>): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(late.resolve, ms, false);
  const inTime = await Promise.race([Promise.allSettled([work]).then(() => true), late.promise]);
  clearTimeout(timer);
  return inTime;
}
