// Finding the pictures among what was pasted or dropped.

import { isTypingInField } from '../../../ui/keys.ts';

const PICTURE_NAME = /\.(png|jpe?g|gif|webp|bmp)$/i;

const EXTENSIONS = new Map([
  ['image/jpeg', 'jpg'],
  ['image/jpg', 'jpg'],
  ['image/gif', 'gif'],
  ['image/webp', 'webp'],
  ['image/bmp', 'bmp'],
]);

interface Transfer {
  items: Iterable<Pick<DataTransferItem, 'kind' | 'type' | 'getAsFile'>>;
  files: Iterable<File>;
}

/** Null for anything but a picture. One from the clipboard has no name and gets one. */
export function pastedImageFile(file: File | null, n = 1): File | null {
  if (!file?.type.startsWith('image/')) return null;
  if (PICTURE_NAME.test(file.name)) return file;
  const extension = EXTENSIONS.get(file.type.toLowerCase()) ?? 'png';
  return new File([file], `pasted-image-${n}.${extension}`, { type: file.type });
}

export function imagesFromTransfer(transfer: Transfer | null): File[] {
  if (!transfer) return [];
  const items = [...transfer.items].filter((item) => item.kind === 'file' && item.type.startsWith('image/'));
  const files = items.length > 0 ? items.map((item) => item.getAsFile()) : [...transfer.files];
  return files.flatMap((file, index) => pastedImageFile(file, index + 1) ?? []);
}

/** A spreadsheet copies its cells as text and as a picture: where somebody types, the text is meant. */
export function picturesOfPaste({ clipboardData, target }: ClipboardEvent): File[] {
  const isForField = isTypingInField(target) && clipboardData?.getData('text/plain').trim();
  return isForField ? [] : imagesFromTransfer(clipboardData);
}
