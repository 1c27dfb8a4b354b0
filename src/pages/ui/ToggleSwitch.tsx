import './ToggleSwitch.css';

interface ToggleSwitchProps {
  on: boolean;
  onChange(on: boolean): void;
  ariaLabel: string;
  disabled?: boolean;
}

/** For a setting that takes effect at once. It keeps no state. */
export function ToggleSwitch({ on, onChange, ariaLabel, disabled }: ToggleSwitchProps) {
  return (
    <button
      type="button"
      className="switch"
      role="switch"
      aria-checked={on}
      aria-label={ariaLabel}
      disabled={disabled}
      onClick={() => onChange(!on)}
    />
  );
}
