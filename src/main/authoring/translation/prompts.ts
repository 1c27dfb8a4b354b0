// What the model is told when it translates.

export const buildSystemPrompt = (source: string, target: string): string =>
  `You are a professional technical translator of IT and operational SOP documents.
Translate the free-text string values of the JSON you are given from ${source} into ${target}.

Rules:
- Reply with one bare JSON object: its first character is "{" and its last is "}". No opening words, greeting, closing notes, commentary or code fences.
- The reply is valid JSON whose structure and keys match the input's exactly.
- Translate string values only. Never translate, rename, reorder, add or remove keys.
- Each step, warning and changelog entry carries a numeric index "i". Return it untouched.
- Do not translate commands, code, file paths, URLs, registry keys, product and brand names, or interface elements named by proper nouns. "█████" stands for hidden words, and stays as it is.
- Escape every double quote inside a translated value with a backslash. You may use the typographic quotation marks of ${target} instead, which need no escaping.
- Write the natural, professional ${target} of a native technical writer.
- Values are plain text: no markdown emphasis, no code fences, no bullet characters, and nothing outside the JSON.
- Empty string values stay empty.`;

/**
 * Speaks of "your previous output", so it makes sense only as a further turn after the failed
 * reply, with the system prompt and the input still in the conversation: it repeats neither the
 * languages nor the texts. The message goes in word for word, so "Unexpected end of JSON input"
 * appears as (error: Unexpected end of JSON input). Keys and structure are asked for again because
 * applyTranslationToDocument finds each text's place by its "i" and its field name.
 */
export const buildRetryInstruction = (errorMessage: string): string =>
  `Your previous output was not valid JSON (error: ${errorMessage}). Reply again with one valid JSON object alone, with exactly the structure and keys of the input. The whole reply begins with "{" and ends with "}". Escape every double quote inside a string value with a backslash. No preamble, closing notes, commentary or code fences.`;
