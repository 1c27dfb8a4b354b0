/*
 * Sends a body from `bodyOf` through a real `Request` and parses it back, to show that nothing
 * changes on the way.
 */
import { expect, test } from 'vitest';
import { bodyOf } from './request-body.ts';

test('a request with pictures and long texts arrives as it is', async () => {
  // 9000 bytes make 12,000 Base64 characters, enough to be laid outside the JSON; different bytes
  // would reveal swapped pictures.
  const picture = (byte: number) => Buffer.alloc(9000, byte).toString('base64');
  const image = (byte: number) => ({
    type: 'image' as const,
    source: { type: 'base64' as const, media_type: 'image/jpeg' as const, data: picture(byte) },
  });
  const text = { type: 'text' as const, text: '"Größe"\n\u0000 '.repeat(2000) };
  const request = {
    model: 'm',
    max_tokens: 1,
    messages: [{ role: 'user' as const, content: [image(1), text, image(2)] }],
  };
  const { body, headers } = new Request('http://localhost/', { method: 'POST', body: bodyOf(request) });
  expect(await new Response(body).json()).toEqual(request);
  expect(headers.get('content-type')).toBeNull();
});
