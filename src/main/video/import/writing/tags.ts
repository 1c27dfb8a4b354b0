// A tag is shown to the whole library, so none may be a step, or name a machine, a person or a place on screen.

import { MAX_TAGS } from '../../../../shared/manifest.ts';
import { listOf } from '../../../../shared/plain.ts';
import { cleanLine } from '../asking/request.ts';

const MAX_TAG_LENGTH = 60;

const STEP_VERBS = new Set(
  `click double-click right-click left-click tap press hit type enter select choose pick open close go navigate browse
  scroll drag hover check uncheck tick untick toggle launch run save submit confirm wait expand collapse copy paste add
  remove delete create enable disable set edit fill find locate restart reboot start stop apply accept cancel download
  upload insert turn use view make`.split(/\s+/),
);

/**
 * Apart from STEP_VERBS, since "log" or "sign" alone is no step: "Log in" is refused here, while
 * "Log files" passes.
 */
const SIGNING_IN = /^(?:sign|log)\s+(?:in|into|on|onto|out|off)\b/i;
const MAIL_ADDRESS = /[^\s@]@[^\s@]/;
const LABEL = '[a-z0-9](?:[a-z0-9-]*[a-z0-9])?';
const KNOWN_ENDINGS =
  'com|net|org|edu|gov|mil|int|io|ai|co|uk|us|de|fr|nl|au|ca|biz|info|local|lan|corp|internal|intra|intranet|home|domain|ad|test|example|localdomain|onmicrosoft';
/**
 * Two labels or more may have any ending of letters, as in "a.b.cd". A single label needs a known
 * ending, so "corp.local" is a domain and "Node.js" is not.
 */
const DOMAIN = new RegExp(`^(?:(?:${LABEL}\\.){2,}[a-z]{2,}\\.?|${LABEL}\\.(?:${KNOWN_ENDINGS}))$`, 'i');

/**
 * Each form leaves room for common terms: a path without a leading slash needs three parts, so
 * "TCP/IP" passes, and `host` needs a digit, so "Wi-Fi" passes but "srv-01" doesn't.
 */
const TELLING_WORDS = Object.freeze({
  ipv4: /^\d{1,3}(?:\.\d{1,3}){3}(?:\/\d{1,2})?(?::\d+)?$/,
  ipv6: /^\[?[0-9a-f]{0,4}(?::[0-9a-f]{0,4}){2,7}\]?(?:\/\d{1,3})?$/i,
  url: /^(?:[a-z][a-z0-9+.-]*:\/\/|www\.)/i,
  path: /\\|^[a-z]:(?:$|\/)|^(?:~|\.{1,2})?\/|^[^/]+(?:\/[^/]+){2,}$/i,
  host: /^(?=.*\d)[a-z0-9]+(?:-[a-z0-9]+)+$/i,
  machine: /^[A-Z]{2,}0\d+$/,
  handle: /^@\w/,
});

function isTelling(raw: string): boolean {
  const word = raw.replace(/^[(["']+|[)\]"',;:]+$/g, '') || raw;
  const hasForm = (form: RegExp) => form.test(word) || form.test(raw);
  // Case matters here: "ASP.NET" stays, "asp.net" counts as a domain.
  return Object.values(TELLING_WORDS).some(hasForm) || (DOMAIN.test(word) && !word.endsWith('.NET'));
}

export function isUnsafeTag(tag: string): boolean {
  const words = tag.split(/\s+/).filter(Boolean);
  const first = words[0]?.toLowerCase().replace(/[^a-z-]/g, '');
  if (first === undefined || STEP_VERBS.has(first)) return true;
  return SIGNING_IN.test(tag) || MAIL_ADDRESS.test(tag) || words.some(isTelling);
}

export function cleanTags(list: unknown): string[] {
  const kept = new Map<string, string>();
  for (const tag of listOf(list).map((entry) => cleanLine(entry, MAX_TAG_LENGTH))) {
    // Keyed by lower case, so the first spelling wins. Refused tags don't use up the limit.
    if (kept.size < MAX_TAGS && !kept.has(tag.toLowerCase()) && !isUnsafeTag(tag)) kept.set(tag.toLowerCase(), tag);
  }
  return [...kept.values()];
}
