import type { ComponentProps, KeyboardEvent } from "react";
import { Textarea } from "#window/ui";

/** Input methods report their own keys this way, the Enter that confirms characters too. */
export const isComposing = ({ nativeEvent, keyCode }: KeyboardEvent) =>
  nativeEvent.isComposing || keyCode === 229;

interface GrowTextareaProps extends Omit<ComponentProps<typeof Textarea>, "onChange" | "onSubmit"> {
  value: string;
  onChange: (text: string) => void;
  /** Enter; with Shift it breaks the line. */
  onSubmit: () => void;
  /** Enter with Ctrl or ⌘. */
  onAltSubmit?: (() => void) | undefined;
}

/** Begins with one row and grows with its text. */
export function GrowTextarea({
  onChange,
  onSubmit,
  onAltSubmit,
  onKeyDown,
  ...props
}: GrowTextareaProps) {
  function press(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (event.key === "Enter" && !event.shiftKey && !isComposing(event)) {
      event.preventDefault();
      const withKey = event.metaKey || event.ctrlKey;
      // A held key sends once.
      if (!event.repeat) (withKey && onAltSubmit ? onAltSubmit : onSubmit)();
    }
    onKeyDown?.(event);
  }
  return (
    <Textarea
      variant="bare"
      rows={1}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={press}
      {...props}
    />
  );
}
