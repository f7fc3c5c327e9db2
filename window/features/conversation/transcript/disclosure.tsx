import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";

export function Chevron({ isOpen }: { isOpen: boolean }) {
  return (
    <ChevronRight
      size={12}
      aria-hidden
      className={`shrink-0 text-hint transition-transform ${isOpen ? "rotate-90" : ""}`}
    />
  );
}

interface DisclosureProps {
  label: string;
  isOpen: boolean;
  onToggle: () => void;
  /** Drawn only while it is open. */
  children: ReactNode;
}

/** A quiet line that opens what stands behind it. */
export function Disclosure({ label, isOpen, onToggle, children }: DisclosureProps) {
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        className="focus-ring inline-flex cursor-pointer items-center gap-1 rounded-sm text-[12px] text-hint hover:text-ink"
        onClick={onToggle}
      >
        <Chevron isOpen={isOpen} />
        {label}
      </button>
      {isOpen && (
        <div className="mt-1.5 ml-1.5 space-y-2 border-l border-stone pl-3.5">{children}</div>
      )}
    </div>
  );
}
