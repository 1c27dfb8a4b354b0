// Passwords are kept as scrypt hashes, each beside the cost it was made with, so that the cost can be raised later.

import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';

export interface HashCost {
  N: number;
  r: number;
  p: number;
}

/** 32 MB and about 0.3 s a hash. More passes stand in for more memory, which a small server may not have. */
const HASH_COST: HashCost = Object.freeze({ N: 2 ** 15, r: 8, p: 3 });
const SIZE = Object.freeze({ salt: 16, key: 32 });
const AT_A_TIME = 4;

export interface PasswordHasher {
  hash(password: string): Promise<string>;
  /** Without a stored hash it takes just as long, so that timing does not tell which addresses have an account. */
  matches(password: string, stored: string | null): Promise<boolean>;
}

export function createPasswordHasher(cost = HASH_COST, derive = deriveKey): PasswordHasher {
  const inTurn = takingTurns(AT_A_TIME);
  const written = (salt: Buffer, key: Buffer) =>
    ['scrypt', cost.N, cost.r, cost.p, salt.toString('base64url'), key.toString('base64url')].join('$');
  const nobodysHash = written(randomBytes(SIZE.salt), randomBytes(SIZE.key));

  return {
    async hash(password) {
      const salt = randomBytes(SIZE.salt);
      return written(salt, await inTurn(() => derive(password, salt, cost)));
    },
    async matches(password, stored) {
      const [, N, r, p, salt = '', key = ''] = (stored ?? nobodysHash).split('$');
      const storedCost = { N: Number(N), r: Number(r), p: Number(p) };
      const derived = await inTurn(() => derive(password, Buffer.from(salt, 'base64url'), storedCost));
      return timingSafeEqual(derived, Buffer.from(key, 'base64url'));
    },
  };
}

function deriveKey(password: string, salt: Buffer, cost: HashCost): Promise<Buffer> {
  // Keyboards of different systems spell an accented letter in different ways.
  const text = password.normalize('NFKC');
  const maxmem = 256 * cost.N * cost.r;
  return new Promise((resolve, reject) =>
    scrypt(text, salt, SIZE.key, { ...cost, maxmem }, (error, key) => (error ? reject(error) : resolve(key))),
  );
}

function takingTurns(places: number) {
  let free = places;
  const waiting: (() => void)[] = [];
  return async <T>(work: () => Promise<T>): Promise<T> => {
    if (free > 0) free--;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  };
}
