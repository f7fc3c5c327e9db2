import { useLayoutEffect, useRef, type MouseEvent } from "react";
import { toastError } from "#window/ui";
import styles from "./document.css?inline";
import { sanitizeDocxHtml } from "./sanitize.ts";

/** The window never follows a document's link itself: anchors scroll, web links go to the system's browser. */
function followLink(event: MouseEvent): void {
  const link = event.nativeEvent.composedPath().find((node) => node instanceof HTMLAnchorElement);
  if (!link) return;
  event.preventDefault();
  const href = link.getAttribute("href") ?? "";
  if (href.startsWith("#"))
    event.currentTarget.shadowRoot
      ?.getElementById(href.slice(1))
      ?.scrollIntoView({ block: "center" });
  else if (/^https?:/.test(href)) window.kestrilon.openExternal(href).catch(toastError);
}

/** A converted document. It stands in a shadow root, so that its ids don't become names of the window. */
export function HtmlViewer({ html }: { html: string }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const root = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: "open" });
    const style = Object.assign(document.createElement("style"), { textContent: styles });
    root.replaceChildren(style, sanitizeDocxHtml(html));
  }, [html]);
  return (
    <div
      ref={host}
      onClickCapture={followLink}
      onAuxClickCapture={(event) => event.preventDefault()}
    />
  );
}
