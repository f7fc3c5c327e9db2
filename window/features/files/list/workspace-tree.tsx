import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SavedIndex } from "#window/chats";
import { i18n, outputRef, useWorkspaceTree } from "#window/lib";
import { InfiniteSentinel } from "#window/ui";
import { fileErrorText } from "#window/viewers";
import { Fold, indent, Row } from "./rows.tsx";

/** A folder may hold tens of thousands of files; so many rows are added at a time. */
const ROWS_AT_ONCE = 200;

/** The dot of a file that was saved to memory. */
export const savedDot = (saved: SavedIndex, path: string) =>
  saved.get(path)?.length
    ? { colour: "bg-success", title: i18n.t("files:files.savedToMemory") }
    : undefined;

interface DirProps {
  sessionId: string;
  saved: SavedIndex;
  /** Relative to the working folder, which itself is the empty text. */
  dir?: string;
  depth?: number;
}

/** One level of a chat's working folder. It is listed anew whenever it is shown. */
export function Dir({ sessionId, saved, dir = "", depth = 0 }: DirProps) {
  const { t } = useTranslation("files");
  const { data, error } = useWorkspaceTree(sessionId, dir);
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  const line = (text: string, colour = "text-hint") => (
    <p className={`py-1 pr-2 text-[11.5px] ${colour}`} style={indent(depth)}>
      {text}
    </p>
  );
  if (error) return line(fileErrorText(error.message), "text-error");
  if (!data) return line("…");
  if (data.entries.length === 0) return line(t("files.emptyDir"));
  return (
    <>
      {data.entries.slice(0, shown).map(({ name, kind }) => {
        const path = dir ? `${dir}/${name}` : name;
        return kind === "dir" ? (
          <Fold key={name} label={name} depth={depth}>
            <Dir sessionId={sessionId} saved={saved} dir={path} depth={depth + 1} />
          </Fold>
        ) : (
          <Row
            key={name}
            file={outputRef(sessionId, path)}
            name={name}
            title={path}
            dot={savedDot(saved, path)}
            depth={depth}
          />
        );
      })}
      <InfiniteSentinel
        key={shown}
        enabled={shown < data.entries.length}
        onVisible={() => setShown(shown + ROWS_AT_ONCE)}
      />
    </>
  );
}
