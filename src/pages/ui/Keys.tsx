import './Keys.css';

/** A shortcut, one cap for each key. */
export function Keys({ caps }: { caps: readonly string[] }) {
  return (
    <span className="keys">
      {caps.map((cap) => (
        <kbd key={cap} className={/^[\w ]+$/.test(cap) ? undefined : 'keys-sign'}>
          {cap}
        </kbd>
      ))}
    </span>
  );
}
