import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { MarkdownMessage } from "#window/markdown";

interface ReasoningProps {
  text: string;
  /** Opens and closes it when it changes; in between the user does. */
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
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        className="focus-ring inline-flex cursor-pointer items-center gap-1 rounded-sm text-[12px] text-hint hover:text-ink"
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChevronRight
          size={12}
          aria-hidden
          className={`transition-transform ${isOpen ? "rotate-90" : ""}`}
        />
        {t("chat.reasoning")}
      </button>
      {isOpen && (
        <div className="mt-1 border-l border-stone pl-3.5 text-[12.5px] text-hint">
          <MarkdownMessage text={text} streaming={open} />
        </div>
      )}
    </div>
  );
}
