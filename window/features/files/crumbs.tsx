import { Fragment } from "react";
import type { IngestItem } from "#harness";
import { absolutePath, i18n, tildeCwd, type FileRef } from "#window/lib";
import type { ResolvedTarget } from "#window/viewers";

const segmentsOf = (path: string) => path.split(/[\\/]/).filter(Boolean);

/** Where a file belongs, from the outside in. */
export function crumbsOf(
  ref: FileRef,
  ingest: IngestItem | undefined,
  resolved: ResolvedTarget,
  cwd: string | undefined,
): string[] {
  const name = resolved.status === "ready" ? resolved.target.label : "…";
  if (ref.kind === "attachment") return [i18n.t("files:files.sessionAttachments"), name];
  if (ref.kind === "source")
    return [i18n.t("files:files.record"), ...(ingest ? [ingest.title] : []), name];
  if (resolved.status !== "error")
    return [i18n.t("files:files.workspace"), ...segmentsOf(ref.path)];
  return cwd ? segmentsOf(tildeCwd(absolutePath(cwd, ref.path))) : [ref.path];
}

export function Crumbs({ items, narrow }: { items: string[]; narrow: boolean }) {
  const [way, last] = [items.slice(0, -1), items.at(-1)];
  const shown =
    narrow && way.length > 0
      ? [{ text: "…", title: way.join(" › ") }]
      : way.map((text) => ({ text, title: text }));
  return (
    <div className="flex min-w-0 flex-1 items-center gap-1.5 overflow-hidden text-[11.5px] text-hint">
      {shown.map(({ text, title }, place) => (
        <Fragment key={place}>
          <span title={title} className="min-w-3 shrink-2 truncate">
            {text}
          </span>
          <span aria-hidden>›</span>
        </Fragment>
      ))}
      <span title={last} className="truncate font-medium text-ink">
        {last}
      </span>
    </div>
  );
}
