// PLACEHOLDER. The legal wording is supplied with the product and goes here before any release; whoever replaces it
// raises AGREEMENT_VERSION and TERMS_VERSION, so that everybody is asked again.

import { TERMS_VERSION } from './terms.ts';

/**
 * Written for `agreementMarkdown`, so only its forms work: one to three hashes at the start of a
 * line, `---`, bullets and paragraphs, with double asterisks for bold. A numbered list would run
 * together as one paragraph. Wrapped lines are joined with a space, so line breaks here don't
 * show. The effective date is `TERMS_VERSION` itself, so raising that changes the text too. A
 * backtick or `${` in new wording has to be escaped, as this is a template literal.
 */
export const AGREEMENT_TEXT = `
# Ostrel End User License Agreement

**Effective date:** ${TERMS_VERSION}

**This text is a placeholder.** It holds the place of the agreement that will
come with the released program, and it is not legal wording. You will be asked
again when that agreement arrives.

Until then, here is how this version of Ostrel treats your work.

---

## 1. Your documents

- The SOPs you write are files in your library folder, on storage that you
  choose and control.
- If that folder is shared or synced, everybody who can open the folder can read
  what is in it.

---

## 2. Your account

- Your email address, your profile and the time at which you agreed to the terms
  are kept by the Ostrel service that you sign in to.
- That service runs on this computer, unless you or your team have set another.

---

## 3. What leaves this computer

- The service gets your sign-in, your profile, the names of your libraries and
  what you post under Feedback.
- When you submit, reprocess or translate, the service gets the pictures, window
  titles, notes, files or steps concerned, with author and department.
- After you press Start on a recording, it gets the spoken text and still
  pictures, never the recording.
- When you look at a pair under Duplicates, it gets the text of both SOPs.
- If the service has an AI key, it passes these pictures and texts on to its AI
  model. Without a key it sends them nowhere.
- Ostrel fetches three models from huggingface.co, which run on this computer.
  Nothing of yours goes along.

---

## 4. An early version

Ostrel is still being built. Keep a backup of your library folder, as you would
of any folder that matters.
`;

/**
 * The blank line after the bullet matters: without it the closing sentence would be read as more
 * of that bullet, as its own wrapped second line is.
 */
export const TERMS_SUMMARY = `
**Our terms and our privacy policy have changed.**

- **This summary is a placeholder.** What changed will be listed here once the
  legal wording is supplied.

The full agreement is below. Choose “I agree” to go on.
`;
