// The versions of what people agree to. The program and the service must name the same ones.

/** A device's acceptance counts only for this version, so a new value asks every device again. */
export const AGREEMENT_VERSION = '1.0';

/** The effective date printed in the agreement. A new value asks every account again. */
export const TERMS_VERSION = '2026-10-03';
