import { useEffect, useState, type ComponentType } from "react";

/**
 * A part of the window whose code is fetched when it is first shown, or earlier by `preload`. Until then its
 * place is empty. With React's own `lazy` it would stay so for 0.3 s, however soon the code is there.
 */
export function lazily<Props extends object>(fetchPart: () => Promise<ComponentType<Props>>) {
  let fetched: ComponentType<Props> | undefined;

  async function preload(): Promise<void> {
    fetched ??= await fetchPart();
  }

  function Lazily(props: Props) {
    const [Part, setPart] = useState(() => fetched);
    useEffect(() => {
      if (Part) return;
      preload().then(
        () => setPart(() => fetched),
        (error: unknown) =>
          setPart(() => {
            throw error; // While React renders, so that the error boundary shows it.
          }),
      );
    }, [Part]);
    return Part && <Part {...props} />;
  }
  return Object.assign(Lazily, { preload });
}
