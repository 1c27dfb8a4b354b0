// What a heading says about its section, where authors have a usual word for it. Those that our exports print are known
// in every language.

import { LABELS, type Labels } from './labels.ts';

const printed = (name: keyof Labels) => Object.values(LABELS).map((labels) => labels[name]);
const named = (...words: string[]) => `(?:${words.join('|')})`;

const ABOUT_THE_WHOLE = named(
  'purpose|scope|objectives?|responsibilit(?:y|ies)|definitions|abbreviations|references|materials?|equipment|' +
    'tools|zweck|ziel|geltungsbereich|anwendungsbereich|material(?:ien)?|verantwortlich(?:keit|keiten)?|begriffe|' +
    'werkzeuge?|objet|objectifs?|domaine d.application|responsabilités|définitions|matériel|objetivos?|alcance|' +
    'responsabilidades|definiciones|materiales|scopo|campo di applicazione|responsabilità|definizioni|materiali|' +
    'âmbito|escopo|definições|materiais',
);
const SAFETY = 'safety|sicherheit|sécurité|seguridad|sicurezza|segurança';
const CONTENTS =
  '(?:table of )?contents|inhalt(?:sverzeichnis)?|table des matières|sommaire|índice|contenido|sommario|indice|' +
  'sumário|daftar isi|mục lục|目录|目次|차례|목차';
const STEP = named(...printed('step_word'));

const whole = (words: string) => new RegExp(`^${words}:?$`, 'iu');
const FORMS = Object.freeze({
  about: whole(`${ABOUT_THE_WHOLE}(?:(?:, | & | and | und | et | y | e )${ABOUT_THE_WHOLE})*`),
  procedure: whole(named(...printed('procedure_heading'), 'steps', 'instructions', 'durchführung', 'ablauf', 'pasos')),
  warnings: whole(named(...printed('warnings_heading'), SAFETY)),
  changes: whole(named(...printed('changelog_heading'))),
  contents: whole(named(CONTENTS)),
});

export type SectionName = keyof typeof FORMS;

/** `heading` comes without its number. */
export const isNamed = (heading: string, name: SectionName): boolean => FORMS[name].test(heading.trim());

/** Whether it says no more than what a section is for. */
export const isSectionName = (heading: string): boolean =>
  Object.values(FORMS).some((form) => form.test(heading.trim()));

const BETWEEN = named('to|through|and|or|bis|und|oder|à|et|ou|a|y|o|e|[-–—~至到和と、]');
/** "steps 1 to 4", wherever it stands in a text. */
export const NAMED_STEPS = new RegExp(
  `(?<!\\p{L})${STEP}\\p{L}{0,2}\\s*(\\d{1,3})(?:\\s*${BETWEEN}\\s*(\\d{1,3}))?(?![\\d.]*\\d)`,
  'giu',
);

/** "Step 3", or the beginning of "Step 3: Open the lid". */
export const STEP_LABEL = new RegExp(`^${STEP}\\s*\\d{1,3}(?:\\s*[:.–—-](?!\\d)\\s*|$)`, 'iu');
export const isStepLabel = (line: string): boolean => STEP_LABEL.exec(line.trim())?.[0] === line.trim();
