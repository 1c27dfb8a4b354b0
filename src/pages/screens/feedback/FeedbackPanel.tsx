// Feature requests on the public board, and a letter to the maker. What was typed outlasts closing the panel.

import { useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { openOutside } from '../../commands/outside.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Field } from '../../ui/Field.tsx';
import { walkTabs } from '../../ui/keys.ts';
import { SidePanel } from '../../ui/SidePanel.tsx';
import { RequestTab } from './RequestTab.tsx';
import './FeedbackPanel.css';

/**
 * Draws the feedback panel with a request tab and, where the build supplies a contact address, a
 * letter tab. The typed texts live in the overlays store, not in component state; each tab reads
 * its text there and writes back the one field that changed through typeFeedback. A request is
 * posted by RequestTab, while a letter becomes a mailto link handed to openOutside. Without an
 * address the tab list is not drawn, so the panel stays on the request tab it starts with.
 */
const CONTACT_ADDRESS: string | undefined = import.meta.env.OSTREL_BUILD_CONTACT;

/**
 * Built once as the module loads. It is passed on from the contact tab alone, which cannot be
 * reached without an address.
 */
const NO_MAIL = `Couldn’t open your mail program. Write to ${CONTACT_ADDRESS}; what you typed stays here.`;

/**
 * The keys are the values the tab state takes, and their order is the order of the buttons.
 */
const TABS = { request: 'Request a feature', contact: 'Contact us' };

function ContactTab() {
  const app = useApp();
  const { stores } = app;
  const { subject, message } = useStore(stores.overlays, ({ feedback }) => feedback);
  const type = stores.overlays.typeFeedback;
  // A subject of blanks alone falls back to the fixed one. Encoding keeps typed characters from
  // ending a field early: "A & B" becomes "A%20%26%20B", where a bare & would start a new
  // parameter. The message goes out untrimmed.
  const query = `subject=${encodeURIComponent(subject.trim() || 'Ostrel feedback')}&body=${encodeURIComponent(message)}`;
  return (
    <section className="feedback-section">
      <h3>Send us a message</h3>
      <p className="muted">Questions, bugs, or anything else — this reaches us directly at {CONTACT_ADDRESS}.</p>
      <Field
        label="Subject"
        hideLabel
        placeholder="Subject (optional)"
        value={subject}
        onChange={(text) => type({ subject: text })}
      />
      <textarea
        aria-label="Message"
        placeholder="What's on your mind?"
        rows={12}
        value={message}
        onChange={({ target }) => type({ message: target.value })}
      />
      <div className="feedback-send">
        <Button kind="ink" onClick={() => openOutside(app, `mailto:${CONTACT_ADDRESS}?${query}`, NO_MAIL)}>
          Send message
        </Button>
      </div>
    </section>
  );
}

export default function FeedbackPanel() {
  const { overlays } = useApp().stores;
  const request = useStore(overlays, ({ feedback }) => feedback.request);
  // Local state, so unlike the texts the choice of tab starts again at the request whenever the
  // panel is mounted.
  const [tab, setTab] = useState('request');
  return (
    <SidePanel
      title="Feedback"
      className="feedback"
      footer="We read every message."
      onClose={() => overlays.close('feedback')}
    >
      {CONTACT_ADDRESS && (
        <div className="feedback-tabs" role="tablist" onKeyDown={walkTabs}>
          {Object.entries(TABS).map(([name, label]) => (
            <button key={name} type="button" role="tab" aria-selected={name === tab} onClick={() => setTab(name)}>
              {label}
            </button>
          ))}
        </div>
      )}
      {tab === 'contact' ? (
        <ContactTab />
      ) : (
        <RequestTab text={request} onText={(text) => overlays.typeFeedback({ request: text })} />
      )}
    </SidePanel>
  );
}
