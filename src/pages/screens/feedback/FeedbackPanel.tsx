// Feature requests on the public board, and a letter to the maker. What was typed outlasts closing the panel.

import { useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { Button } from '../../ui/Button.tsx';
import { Field } from '../../ui/Field.tsx';
import { SidePanel } from '../../ui/SidePanel.tsx';
import { RequestTab } from './RequestTab.tsx';
import './FeedbackPanel.css';

const CONTACT_ADDRESS: string | undefined = import.meta.env.OSTREL_BUILD_CONTACT;

const TABS = { request: 'Request a feature', contact: 'Contact us' };
const NOTHING_TYPED = { request: '', subject: '', message: '' };

interface Typing {
  typed: typeof NOTHING_TYPED;
  type(change: Partial<typeof NOTHING_TYPED>): void;
}

function ContactTab({ typed: { subject, message }, type }: Typing) {
  const { bridge } = useApp();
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
        <Button kind="ink" onClick={() => bridge.openExternal(`mailto:${CONTACT_ADDRESS}?${query}`)}>
          Send message
        </Button>
      </div>
    </section>
  );
}

function OpenPanel({ typed, type }: Typing) {
  const { overlays } = useApp().stores;
  const [tab, setTab] = useState('request');
  return (
    <SidePanel
      title="Feedback"
      className="feedback"
      footer="We read every message."
      onClose={() => overlays.close('feedback')}
    >
      {CONTACT_ADDRESS && (
        <div className="feedback-tabs" role="tablist">
          {Object.entries(TABS).map(([name, label]) => (
            <button key={name} type="button" role="tab" aria-selected={name === tab} onClick={() => setTab(name)}>
              {label}
            </button>
          ))}
        </div>
      )}
      {tab === 'contact' ? (
        <ContactTab typed={typed} type={type} />
      ) : (
        <RequestTab text={typed.request} onText={(request) => type({ request })} />
      )}
    </SidePanel>
  );
}

export default function FeedbackPanel({ show }: { show: boolean }) {
  const [typed, setTyped] = useState(NOTHING_TYPED);
  return show && <OpenPanel typed={typed} type={(change) => setTyped((before) => ({ ...before, ...change }))} />;
}
