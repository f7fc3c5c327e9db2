import { KeyRound } from "lucide-react";
import { useKeyStorageBlock } from "./key-storage.ts";

/** Says why keys cannot be saved, while that is so. */
export function SecureStorageNotice() {
  const block = useKeyStorageBlock();
  if (!block) return null;
  return (
    <div
      role="status"
      className="flex gap-2.5 rounded-card border border-warning/45 bg-surface px-3.5 py-2.5 text-[12.5px] leading-5"
    >
      <KeyRound size={15} aria-hidden className="mt-0.75 shrink-0 text-warning" />
      {block}
    </div>
  );
}
