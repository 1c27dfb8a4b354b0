// Allows a burst, and after it a steady rate.

export function createTokenBucket({ burst, perMinute }: { burst: number; perMinute: number }, elapsed: () => number) {
  let tokens = burst;
  let last = elapsed();

  function hasToken(): boolean {
    const now = elapsed();
    // The refill is worked out on demand, without a timer: at perMinute 30, 4000 ms add 2 tokens.
    // Fractions count, and burst caps the sum.
    tokens = Math.min(burst, tokens + ((now - last) * perMinute) / 60_000);
    last = now;
    return tokens >= 1;
  }

  return {
    hasToken,
    take(): boolean {
      const has = hasToken();
      if (has) tokens--;
      return has;
    },
  };
}
