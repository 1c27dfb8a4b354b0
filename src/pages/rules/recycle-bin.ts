// What every question about deleting says, for nothing is deleted for good.

export const BIN = /Linux/i.test(navigator.platform) ? 'the Trash' : 'the Recycle Bin (the Trash on a Mac)';
export const IT_GOES_TO_BIN = `It goes to ${BIN}, where you can restore it.`;
export const THEY_GO_TO_BIN = `They go to ${BIN}, where you can restore them.`;
