import { equalsIgnoreCase } from '@workmosaic/shared';
import { AppWindow, Plus } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import { TextField } from '../kit/index.ts';
import { type InstalledApp, suggestApps } from './suggestions.ts';

interface Props {
  installedApps: readonly InstalledApp[];
  excludeApps: readonly string[];
  placeholder: string;
  text: string;
  onText: (text: string) => void;
  onAdd: (name: string) => void;
  maxLength?: number;
  /** Only a row of the list adds, never a bare Enter; so typing always opens the list, and the typed text comes last. */
  picksOnly?: boolean;
}

const showNearest = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' });

/** The focus stays in the field; the arrow keys go through the list under it. */
export function AppField(props: Props) {
  const { installedApps, excludeApps, placeholder, text, onText, onAdd, maxLength, picksOnly } = props;
  const listId = useId();
  const [isOpen, setOpen] = useState(false);
  const [marked, setMarked] = useState(-1);
  const typed = text.trim();
  const suggestions = suggestApps(text, installedApps, excludeApps);
  const offersTyped = typed !== '' && !suggestions.some((name) => equalsIgnoreCase(name, typed));
  const typedIndex = picksOnly ? suggestions.length : 0;
  const choices = offersTyped ? suggestions.toSpliced(typedIndex, 0, typed) : suggestions;
  const isShown = isOpen && choices.length > 0;

  const close = () => {
    setOpen(false);
    setMarked(-1);
  };
  const add = (name: string) => {
    if (!name) return;
    onAdd(name);
    onText('');
    close();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === 'Escape') close();
    if (event.key === 'Enter' && !event.nativeEvent.isComposing)
      add(choices[marked] ?? (picksOnly ? '' : typed));
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    setOpen(true);
    setMarked(Math.max(-1, Math.min(choices.length - 1, marked + step)));
  };

  return (
    <div className="relative">
      <TextField
        label="Application"
        hideLabel
        role="combobox"
        autoComplete="off"
        aria-autocomplete="list"
        aria-expanded={isShown}
        aria-controls={isShown ? listId : undefined}
        aria-activedescendant={isShown && choices[marked] ? `${listId}-${marked}` : undefined}
        data-takes-escape={isShown || undefined}
        placeholder={placeholder}
        maxLength={maxLength}
        value={text}
        onChange={(event) => {
          onText(event.target.value);
          setMarked(-1);
          if (picksOnly) setOpen(true);
        }}
        onFocus={() => setOpen(true)}
        onClick={() => setOpen(true)}
        onBlur={close}
        onKeyDown={onKeyDown}
      />
      {isShown && (
        <div
          ref={showNearest}
          id={listId}
          role="listbox"
          aria-label="Applications"
          onMouseDown={(event) => event.preventDefault()}
          className="absolute inset-x-0 top-full z-40 mt-1 rounded-card border border-line bg-float p-1 shadow-float"
        >
          {!typed && (
            <p aria-hidden className="px-2 py-1 font-medium text-11 text-faint">
              Suggested
            </p>
          )}
          {choices.map((name, index) => {
            const isTyped = offersTyped && index === typedIndex;
            const Icon = isTyped ? Plus : AppWindow;
            return (
              <button
                key={name}
                id={`${listId}-${index}`}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={index === marked}
                onClick={() => add(name)}
                className="flex h-7 w-full items-center gap-2 rounded-control px-2 text-left hover:bg-hover aria-selected:bg-hover aria-selected:text-accent"
              >
                <Icon aria-hidden className="size-4 shrink-0 text-soft" />
                <span className="truncate">{isTyped ? `Add "${name}"` : name}</span>
              </button>
            );
          })}
        </div>
      )}
    </div>
  );
}
