import { useState } from "react";
import { useTranslation } from "react-i18next";
import { MarkdownMessage } from "#window/markdown";
import { Disclosure } from "./disclosure.tsx";

export function Thought({ text, streaming }: { text: string; streaming?: boolean }) {
  return (
    <div className="text-[12.5px] text-hint">
      <MarkdownMessage text={text} streaming={streaming} />
    </div>
  );
}

interface ReasoningProps {
  text: string;
  /** Opens and closes the block when it changes; in between the user does. */
  open: boolean;
}

/** What the model thought before it spoke. */
export function Reasoning({ text, open }: ReasoningProps) {
  const { t } = useTranslation("agent");
  const [isOpen, setIsOpen] = useState(open);
  const [last, setLast] = useState(open);
  if (open !== last) {
    setLast(open);
    setIsOpen(open);
  }
  return (
    <Disclosure label={t("chat.reasoning")} isOpen={isOpen} onToggle={() => setIsOpen(!isOpen)}>
      <Thought text={text} streaming={open} />
    </Disclosure>
  );
}
