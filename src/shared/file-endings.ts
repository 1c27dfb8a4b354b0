// How the names of our two kinds of file end.

export const SOP_ENDING = /\.ostrel$/i;
export const PROCESS_ENDING = /\.osproc$/i;
