import { Button, type ButtonProps } from './Button.tsx';
import { cx } from './cx.ts';
import { Tooltip } from './Tooltip.tsx';

/** A button that is only a picture: its name is read aloud and shown as a tooltip. */
export function IconButton({
  label,
  className,
  size = 'normal',
  ...rest
}: Omit<ButtonProps, 'children'> & { label: string }) {
  return (
    <Tooltip text={label}>
      <Button
        look="quiet"
        {...rest}
        size={size}
        aria-label={label}
        className={cx(size === 'small' ? 'w-7' : 'w-8', 'px-0', className)}
      />
    </Tooltip>
  );
}
