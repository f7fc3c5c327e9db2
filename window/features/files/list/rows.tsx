import { ChevronRight } from "lucide-react";
import { createContext, use, useState, type ReactNode } from "react";
import { revealMarks } from "#window/chats";
import { formatFileRef, type FileRef } from "#window/lib";
import { classes, FileTypeIcon, type FileFamily } from "#window/ui";

/** What every row of the list needs. */
export const ListContext = createContext<{
  current: FileRef;
  /** In lower case; a row whose name doesn't hold it is hidden. */
  filter: string;
  onOpen: (ref: FileRef) => void;
} | null>(null);

const ROW =
  "focus-ring flex w-full cursor-pointer items-center gap-1.5 rounded-[6px] py-1 pr-2 text-left text-[12px] [--ring-offset:-2px] hover:bg-ink/5";

/** The left padding of a row at a depth of the folder tree, in pixels. */
export const indent = (depth = 0) => ({ paddingLeft: 8 + 14 * depth });

interface RowProps {
  file: FileRef;
  name: string;
  title?: string;
  family?: FileFamily | undefined;
  /** The kind of an attachment. */
  kind?: string;
  tag?: string;
  /** The colour of a dot at the row's end, and what it means. */
  dot?: { colour: string; title: string } | undefined;
  depth?: number;
}

export function Row({ file, name, title = name, family, kind, tag, dot, depth }: RowProps) {
  const { current, filter, onOpen } = use(ListContext)!;
  if (!name.toLowerCase().includes(filter)) return null;
  const isActive = formatFileRef(file) === formatFileRef(current);
  return (
    <button
      type="button"
      title={title}
      aria-current={isActive}
      className={classes(ROW, isActive ? "bg-ink/8 font-medium" : "text-paper")}
      style={indent(depth)}
      onClick={() => onOpen(file)}
    >
      <FileTypeIcon name={name} kind={kind} family={family} size="sm" />
      <span className="flex-1 truncate">{revealMarks(name)}</span>
      {tag && <span className="shrink-0 font-mono text-[9.5px] text-hint">{tag}</span>}
      {dot && (
        <span title={dot.title} className={classes("size-1.5 shrink-0 rounded-full", dot.colour)} />
      )}
    </button>
  );
}

interface FoldProps {
  label: string;
  count?: number;
  /** Holds until the user folds or unfolds it. */
  startsOpen?: boolean;
  /** Of a folder in the tree; a group of the list has none. */
  depth?: number;
  children: ReactNode;
}

/** A group of rows or a folder. What it holds exists only while it is open. */
export function Fold({ label, count, startsOpen = false, depth, children }: FoldProps) {
  const [chosen, choose] = useState<boolean>();
  // It opens for a file that it holds, and doesn't close again by itself.
  if (chosen === undefined && startsOpen) choose(true);
  const isOpen = chosen ?? startsOpen;
  return (
    <div>
      <button
        type="button"
        title={label}
        aria-expanded={isOpen}
        className={classes(
          ROW,
          depth === undefined ? "mt-1 text-[11px] text-hint" : "h-8 text-paper",
        )}
        style={indent(depth)}
        onClick={() => choose(!isOpen)}
      >
        <ChevronRight
          size={12}
          aria-hidden
          className={classes("shrink-0 transition-transform", isOpen && "rotate-90")}
        />
        <span className="flex-1 truncate">{label}</span>
        {count !== undefined && <span className="font-mono text-[10px]">{count}</span>}
      </button>
      {isOpen && children}
    </div>
  );
}
