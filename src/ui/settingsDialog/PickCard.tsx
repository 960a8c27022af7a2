import { Check } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import type { ReactNode } from 'react';

interface PickCardProps {
  value: string;
  label: string;
  description: string;
  preview: ReactNode;
}

/** One choice with its picture. Stands in a `RadioGroup.Root`, which knows what is chosen. */
export function PickCard({ value, label, description, preview }: PickCardProps) {
  return (
    <RadioGroup.Item
      value={value}
      className="choice aria-checked:chosen overflow-hidden rounded-card text-left"
    >
      <span className="grid h-20 place-items-center overflow-hidden border-line border-b bg-side">
        {preview}
      </span>
      <span className="flex items-center gap-2 px-3 py-2">
        <span className="flex-1">
          <span className="block font-medium">{label}</span>
          <span className="text-12 text-soft">{description}</span>
        </span>
        <RadioGroup.Indicator>
          <Check aria-hidden className="size-4 text-accent" />
        </RadioGroup.Indicator>
      </span>
    </RadioGroup.Item>
  );
}
