// Sketches of what macOS is about to show, so that the user knows it when it comes.

import './Previews.css';

/**
 * Draws still sketches from plain markup, in which nothing can be pressed. Each sketch is one
 * image to a screen reader, with a label in place of its imitation buttons and switches. The
 * `preview-here` class marks the control that the user will need.
 */
const LOGO = new URL('../../../../assets/icon.png', import.meta.url).href;

/**
 * The empty alt text keeps the picture out of what a screen reader speaks.
 */
export function Logo({ size }: { size: number }) {
  return <img src={LOGO} alt="" width={size} height={size} />;
}

export function PromptPreview() {
  return (
    <div
      className="preview"
      role="img"
      aria-label="Preview: macOS will show a System Events permission prompt with an Allow button."
    >
      <div className="preview-prompt">
        <Logo size={52} />
        <b>“Ostrel” wants access to control “System Events”.</b>
        <i />
        <div>
          <span>Don’t Allow</span>
          <span className="preview-here">Allow</span>
        </div>
      </div>
    </div>
  );
}

/**
 * `pane` is the heading drawn in the sketch and `calledIt` the name in the spoken label. They can
 * differ, as with “Screen & System Audio Recording” and “Screen Recording”.
 */
export function SettingsPreview({ pane, calledIt }: { pane: string; calledIt: string }) {
  return (
    <div
      className="preview"
      role="img"
      aria-label={`Preview: System Settings will open to the ${calledIt} pane with Ostrel listed.`}
    >
      <div className="preview-settings">
        <aside>
          <i />
          <i />
          <span>Privacy & Security</span>
          <i />
          <i />
        </aside>
        <div>
          <b>{pane}</b>
          <i />
          <p>
            <Logo size={24} />
            <span className="grow">Ostrel</span>
            <span className="preview-switch preview-here" />
          </p>
        </div>
      </div>
    </div>
  );
}
