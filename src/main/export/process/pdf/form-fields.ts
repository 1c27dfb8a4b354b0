// The fields of a PDF's form. The library's own makers compare each new name with all before it, which takes minutes
// for a long checklist; ours are unique as they are made.

import { PDFAcroCheckBox, PDFAcroText, PDFCheckBox, type PDFPage, PDFTextField, type RGB } from '@cantoo/pdf-lib';

export interface FieldBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

const TYPED_SIZE = 10;

function register(page: PDFPage, field: PDFAcroText | PDFAcroCheckBox, name: string): void {
  field.setPartialName(name);
  page.doc.getForm().acroForm.addField(field.ref);
}

/** Without border or ground. It is drawn in Helvetica whatever it is told, so `value` must be Latin-1. */
export function addTextField(page: PDFPage, name: string, box: FieldBox, value = ''): void {
  const entry = PDFAcroText.create(page.doc.context);
  register(page, entry, name);
  const field = PDFTextField.of(entry, entry.ref, page.doc);
  field.addToPage(page, { ...box, borderWidth: 0, borderColor: undefined, backgroundColor: undefined });
  field.setFontSize(TYPED_SIZE);
  field.setText(value);
}

export function addCheckBox(page: PDFPage, name: string, box: FieldBox, borderColor: RGB): void {
  const entry = PDFAcroCheckBox.create(page.doc.context);
  register(page, entry, name);
  PDFCheckBox.of(entry, entry.ref, page.doc).addToPage(page, { ...box, borderWidth: 1, borderColor });
}
