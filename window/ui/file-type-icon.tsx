import {
  BookOpenText,
  File,
  FileArchive,
  FileCode2,
  FileImage,
  FileSpreadsheet,
  FileText,
  Film,
  Globe,
  MessageSquareText,
  Music,
  Presentation,
  ScrollText,
  type LucideIcon,
} from "lucide-react";
import { classes } from "./classes.ts";
import { extensionOf, fileFamilyOf, type FileFamily } from "./file-family.ts";

const families: Record<FileFamily, [LucideIcon, string]> = {
  doc: [FileText, "bg-accent-strong/10 text-accent-strong"],
  text: [ScrollText, "bg-accent-strong/8 text-accent-strong/80"],
  pdf: [BookOpenText, "bg-error/10 text-error"],
  table: [FileSpreadsheet, "bg-success/12 text-success"],
  code: [FileCode2, "bg-dim-2/12 text-dim-2-ink"],
  web: [Globe, "bg-accent-strong/10 text-accent-strong"],
  archive: [FileArchive, "bg-ink/10 text-ink/70"],
  slides: [Presentation, "bg-warning/12 text-warning"],
  image: [FileImage, "bg-dim-2/12 text-dim-2-ink"],
  audio: [Music, "bg-warning/12 text-warning"],
  video: [Film, "bg-warning/12 text-warning"],
  conversation: [MessageSquareText, "bg-accent-strong/10 text-accent-strong"],
  file: [File, "bg-ink/10 text-ink/70"],
};

interface FileTypeIconProps {
  name: string;
  /** The attachment's kind, for files that are attached. */
  kind?: string;
  family?: FileFamily;
  size?: "md" | "sm";
  className?: string;
}

export function FileTypeIcon({ name, kind, family, size = "md", className }: FileTypeIconProps) {
  const [Icon, tint] = families[family ?? fileFamilyOf(name, kind)];
  const extension = extensionOf(name);
  const isSmall = size === "sm";
  return (
    <span
      title={extension && `.${extension}`}
      className={classes(
        "inline-flex shrink-0 items-center justify-center",
        isSmall ? "h-6 w-5.5 rounded-[5px]" : "size-7 rounded-[7px]",
        tint,
        className,
      )}
    >
      <Icon size={isSmall ? 13 : 15} strokeWidth={1.8} aria-hidden />
    </span>
  );
}
