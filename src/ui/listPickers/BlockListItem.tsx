import { AppWindow, Globe, X } from 'lucide-react';
import { isDomainName } from '../browsers/index.ts';
import { IconButton } from '../kit/index.ts';

interface Props {
  name: string;
  isWebsite?: boolean;
  hideRemove?: boolean;
  onRemove?: () => void;
}

/** Stands in a `<ul>`. */
export function BlockListItem({ name, isWebsite = isDomainName(name), hideRemove, onRemove }: Props) {
  const Icon = isWebsite ? Globe : AppWindow;
  return (
    <li className="flex h-9 items-center gap-2 rounded-control pr-1 pl-2 hover:bg-hover">
      <Icon aria-hidden className="size-4 shrink-0 text-soft" />
      <span title={name} className="min-w-0 flex-1 truncate">
        {name}
      </span>
      {onRemove && !hideRemove && (
        <IconButton
          size="small"
          label={`Remove ${name}`}
          icon={<X />}
          className="hover:text-bad!"
          onClick={onRemove}
        />
      )}
    </li>
  );
}
