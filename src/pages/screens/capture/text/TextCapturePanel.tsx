// Where a new SOP begins as typed notes, or as documents and pictures.

import { ArrowLeft, FileText, Image, Send, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { acceptedUploads } from '../../../commands/capture/staging.ts';
import { submitTextCapture } from '../../../commands/capture/text-capture.ts';
import { useApp } from '../../../commands/context.ts';
import { leavePlace } from '../../../commands/leave.ts';
import { isPictureFile, UPLOAD_ENDINGS } from '../../../rules/capture/draft.ts';
import { useStore } from '../../../state/store.ts';
import { Button, IconButton } from '../../../ui/Button.tsx';
import { chooseFiles } from '../../../ui/choose-files.ts';
import { classes } from '../../../ui/classes.ts';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { Icon } from '../../../ui/Icon.tsx';
import { useFileDrop } from '../../../ui/use-file-drop.ts';
import { usePastedPictures } from '../use-pasted-pictures.ts';
import './TextCapturePanel.css';

/**
 * Typed text and files both live in the capture store, written through setTextValue and
 * setTextFiles, and the panel holds no copy of its own. From the store it works out which of the
 * two is filled, and that decides the line in the footer and whether the submit button can be
 * pressed. FileCapture gathers files from browsing, dropping and pasting into one list. Submitting
 * passes only the app, and while the store says it is processing, the sheet is inert so that its
 * fields and buttons cannot be used.
 */
const PLACEHOLDER = `Start typing your thoughts, observations, or instructions here...

Describe what you're doing step by step. Don't worry about formatting — Ostrel will turn this into a structured SOP when you submit.

Example:
First I opened the VPN client from the system tray. Then I went to Settings, Network, Advanced and made sure the protocol was set to IKEv2...`;

/**
 * Takes the place of both other footer lines while text and files are present together, which also
 * keeps the submit button disabled.
 */
const BOTH =
  "Text and file can't be combined in a single capture. Please clear the text or remove the file to continue.";

function FileCapture({ files }: { files: readonly File[] }) {
  const app = useApp();
  const { capture } = app.stores;
  // Browsing, dropping and pasting all end here. The present list is read from the store at the
  // time of the call, not from the `files` of this render, so a file dialog that stood open while
  // a picture was pasted adds to that picture and does not replace it. With two files there and
  // three accepted, the list becomes five, the new ones last.
  const add = (more: File[]) => capture.setTextFiles([...capture.get().textFiles, ...acceptedUploads(app, more)]);
  const drop = useFileDrop(add);
  usePastedPictures(add);

  // The remove button looks at the click count: the second click of a double click has detail 2
  // and is ignored, since by then the next file has moved up under the pointer and would go too. A
  // press by keyboard has detail 0 and passes. Removing makes a new array and leaves the store's
  // own untouched.
  return (
    <>
      <button
        type="button"
        className={classes('text-capture-drop', drop.isOver && 'text-capture-drop-over')}
        onClick={() => chooseFiles({ accept: UPLOAD_ENDINGS.join(), multiple: true }, add)}
        {...drop.handlers}
      >
        <Icon of={files.some(isPictureFile) ? Image : FileText} size={20} />
        {drop.isOver ? 'Drop files here' : 'Drop or paste documents or images here, or click to browse'}
        <small className="faint">.docx, .txt, .pdf, .md, .rtf, .png, .jpg, .gif, .webp</small>
      </button>
      <ul className="text-capture-files">
        {files.map((file, at) => (
          <li key={at}>
            <Icon of={isPictureFile(file) ? Image : FileText} />
            <span className="grow cut">{file.name}</span>
            <IconButton
              size="small"
              icon={X}
              label={`Remove ${file.name}`}
              onClick={({ detail }) => detail < 2 && capture.setTextFiles(files.toSpliced(at, 1))}
            />
          </li>
        ))}
      </ul>
    </>
  );
}

export function TextCapturePanel() {
  const app = useApp();
  const { textValue, textFiles: files, processing } = useStore(app.stores.capture);
  // Text of nothing but spaces or line breaks counts as none, so it neither clashes with files nor
  // can be submitted.
  const [hasText, hasFiles] = [textValue.trim() !== '', files.length > 0];
  // `every` is true for an empty list, so hasFiles has to be asked as well. One .png gives true, a
  // .png with a .pdf gives false.
  const onlyPictures = hasFiles && !hasText && files.every(isPictureFile);
  const notes = useRef<HTMLTextAreaElement>(null);
  // Whoever comes back to their text goes on at its end.
  useEffect(() => notes.current?.setSelectionRange(notes.current.value.length, notes.current.value.length), []);

  // Exactly one of text and files must be there, which is why the button is disabled when the two
  // flags are equal: false and false is an empty form, true and true is the clash. The three
  // footer lines exclude each other in the same way, and the empty form shows the last of them.
  return (
    <section className="text-capture" aria-label="Text Capture">
      <header>
        <Button kind="quiet" icon={ArrowLeft} onClick={() => leavePlace(app)}>
          Back to library
        </Button>
      </header>
      <div className="text-capture-desk">
        <div className="text-capture-sheet" inert={processing}>
          <h1>Text Capture</h1>
          <textarea
            ref={notes}
            // biome-ignore lint/a11y/noAutofocus: typing here is what the user came for
            autoFocus
            aria-label="Your notes"
            placeholder={PLACEHOLDER}
            value={textValue}
            onChange={({ target }) => app.stores.capture.setTextValue(target.value)}
          />
          <p className="text-capture-or faint">or</p>
          <h2>File Capture</h2>
          <FileCapture files={files} />
        </div>
      </div>
      <footer>
        <div className="grow muted">
          {hasText && hasFiles && <ErrorLine error={BOTH} />}
          {onlyPictures && 'Images will be processed through Vision to generate an illustrated SOP'}
          {!onlyPictures && !(hasText && hasFiles) && 'Ostrel will structure this into steps'}
        </div>
        <Button
          kind="ink"
          icon={Send}
          busy={processing && 'Submitting…'}
          disabled={hasText === hasFiles}
          onClick={() => submitTextCapture(app)}
        >
          Submit to Ostrel
        </Button>
      </footer>
    </section>
  );
}
