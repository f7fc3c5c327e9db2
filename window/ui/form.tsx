import { useId, type ComponentProps } from "react";
import { useEscape } from "./use-escape.ts";

interface FormProps extends Omit<ComponentProps<"form">, "id" | "onSubmit"> {
  onSubmit?: () => void;
  /** Also called at Escape, from its fields too: only the next one closes the page on which the form lies. */
  onCancel?: (() => void) | undefined;
  /** It is being saved, and can't be cancelled. */
  busy?: boolean | undefined;
}

export function Form({ onSubmit, onCancel, busy = false, ...props }: FormProps) {
  const id = useId();
  useEscape(onCancel && (() => busy || onCancel()), id);
  return (
    // oxlint-disable-next-line react/forbid-elements
    <form
      id={id}
      autoComplete="off"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.();
      }}
      // The Enter that ends an input method's composition belongs to the text.
      onKeyDown={(event) => {
        if (event.key === "Enter" && event.nativeEvent.isComposing) event.preventDefault();
      }}
      {...props}
    />
  );
}
