import { useState, type ChangeEvent, type CompositionEvent } from "react";

/**
 * The text of a search field, and the properties by which the field keeps it. Letters that an input method is
 * still turning into characters are in the field, and not searched for yet.
 */
export function useSearchText() {
  const [typed, setTyped] = useState("");
  const [text, setText] = useState("");
  const field = {
    value: typed,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      setTyped(target.value);
      if (!(nativeEvent as InputEvent).isComposing) setText(target.value);
    },
    onCompositionEnd: ({ currentTarget }: CompositionEvent<HTMLInputElement>) =>
      setText(currentTarget.value),
  };
  return [text, field] as const;
}
