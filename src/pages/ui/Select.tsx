import { ChevronDown } from 'lucide-react';
import { classes } from './classes.ts';
import { Icon } from './Icon.tsx';
import './Select.css';

interface SelectProps<Value> {
  /** Its name for screen readers. */
  label: string;
  value: Value;
  options: readonly { value: Value; label: string }[];
  onChange(value: Value): void;
  /** `bare` stands in a line of text; `set` is a filter that is in force. */
  look?: 'soft' | 'bare' | 'set';
  disabled?: boolean;
  className?: string;
}

export function Select<Value extends string>({
  label,
  value,
  options,
  onChange,
  look = 'soft',
  disabled,
  className,
}: SelectProps<Value>) {
  function choose(index: number) {
    const option = options[index];
    if (option) onChange(option.value);
  }
  return (
    <span className={classes('select', `select-${look}`, className)}>
      <select
        aria-label={label}
        value={value}
        disabled={disabled}
        onChange={(event) => choose(event.target.selectedIndex)}
        // The open list has the keys: its Escape must not close the dialog around it.
        onKeyDown={(event) => event.target !== event.currentTarget && event.stopPropagation()}
      >
        {options.map((option) => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </select>
      <Icon of={ChevronDown} size={12} />
    </span>
  );
}
