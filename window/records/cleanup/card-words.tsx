import type { DictionaryCard } from "#api";
import { DictionaryPanel } from "#window/dictionary";

interface CardWordsProps {
  cards: readonly DictionaryCard[];
  onOpenSource: (sourceId: string) => void;
}

/** The questions that a card's records raised. It is loaded only when there is one. */
export function CardWords(props: CardWordsProps) {
  return (
    <div className="px-3 pt-1 pb-3">
      <DictionaryPanel pendingLabel {...props} />
    </div>
  );
}
