/*
 * Draws one folder's chats under a header that folds them away. The header shows the name and
 * counts, and for a real folder also offers to rename or remove the group. Names and folding live
 * in the shared group preferences, which the header changes through `#window/lib`; how many rows
 * are shown is local to each block. `isCollapsed` and `isDragged` come from the list above.
 */
import { ChevronDown, Folder, FolderMinus, Pencil } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useOutputCount } from "#window/chats";
import {
  getGroupPrefs,
  i18n,
  setGroupName,
  tildeCwd,
  toggleGroupCollapsed,
  ungroupCwd,
} from "#window/lib";
import { Button, classes, confirm, prompt } from "#window/ui";
import { ChatRows, RowButton, type ChatActions } from "./chat-row.tsx";
import type { SessionGroup } from "./groups.ts";
import { useInSight } from "./use-in-sight.ts";

const ROWS_AT_A_TIME = 10;

async function renameGroup(cwd: string, name: string): Promise<void> {
  const title = i18n.t("agent:sessionList.nameGroupTitle");
  const entered = await prompt({ title, initialValue: name, placeholder: name });
  // True when the user confirms a name that merely comes from the folder's path. Without this
  // check, confirming "boats" for /x/boats would store it as an alias.
  const isOwnName = entered === name && getGroupPrefs().names[cwd] === undefined;
  // Only null counts as cancelled here; an empty entry is passed on to `setGroupName`, unlike in a
  // chat's rename, which ignores it.
  if (entered !== null && !isOwnName) setGroupName(cwd, entered);
}

async function removeGroup(cwd: string, name: string): Promise<void> {
  const isSure = await confirm({
    title: i18n.t("agent:sessionList.deleteGroupTitle", { name }),
    description: i18n.t("agent:sessionList.deleteGroupDesc"),
  });
  if (isSure) ungroupCwd(cwd);
}

function GroupHeader({ group, isCollapsed }: { group: SessionGroup; isCollapsed: boolean }) {
  const { t } = useTranslation("agent");
  const { key, cwd, sessions } = group;
  // Only the managed group has a null name, and it gets a translated one.
  const name = group.name ?? t("sessionList.managedGroup");
  const [header, isInSight] = useInSight<HTMLDivElement>();
  // Outputs are asked for only once the header has stayed in sight for a second and the group is
  // open, so scrolling past many groups doesn't ask for each. While the result is undefined, the
  // summary shows just the number of chats.
  const outputs = useOutputCount(sessions, isInSight && !isCollapsed);
  // A null `cwd` means the managed group: it has no rename or remove buttons, needs no room for
  // them beside the name, and shows no grab cursor.
  return (
    <div ref={header} className="group/head relative">
      <button
        type="button"
        aria-expanded={!isCollapsed}
        title={cwd ? tildeCwd(cwd) : t("sessionList.managedTitle")}
        className={classes(
          "focus-ring grid w-full grid-cols-[auto_1fr_auto] items-center gap-x-1.5 rounded-card px-2.5 py-1.5 text-left text-[12px] text-paper [--ring-offset:-2px]",
          cwd ? "cursor-grab" : "cursor-pointer",
        )}
        onClick={() => toggleGroupCollapsed(key)}
      >
        <Folder size={12} className="shrink-0 text-hint" aria-hidden />
        <span className={classes("min-w-0 truncate font-medium", cwd && "pr-12")}>{name}</span>
        <ChevronDown
          size={12}
          className={classes(
            "shrink-0 text-hint transition-transform",
            isCollapsed && "-rotate-90",
          )}
          aria-hidden
        />
        {/* On a line of its own: beside the counts, few names would fit. */}
        <span className="col-start-2 text-[10.5px] leading-3.5 text-hint">
          {t("sessionList.summarySessions", { count: sessions.length })}
          {outputs !== undefined && ` · ${t("sessionList.summaryOutputs", { count: outputs })}`}
        </span>
      </button>
      {cwd && (
        <div className="absolute top-1 right-6.5 hidden group-focus-within/head:flex group-hover/head:flex">
          <RowButton
            icon={Pencil}
            label={t("sessionList.renameTip")}
            onClick={() => void renameGroup(cwd, name)}
          />
          <RowButton
            icon={FolderMinus}
            label={t("sessionList.deleteGroup")}
            data-tone="danger"
            onClick={() => void removeGroup(cwd, name)}
          />
        </div>
      )}
    </div>
  );
}

interface GroupBlockProps extends ChatActions {
  group: SessionGroup;
  isCollapsed: boolean;
  isDragged: boolean;
  selectedId: string | undefined;
}

export function GroupBlock({ group, isCollapsed, isDragged, ...rows }: GroupBlockProps) {
  const { t } = useTranslation("agent");
  // With 23 chats the block shows 10, then 20, then all; at a limit of 30 the button is gone,
  // since 23 > 30 is false. The limit lives here, outside the part that folding unmounts, so it
  // survives folding and opening again.
  const [shown, setShown] = useState(ROWS_AT_A_TIME);
  return (
    <div className={classes("pb-1.5", isDragged && "opacity-45")}>
      <GroupHeader group={group} isCollapsed={isCollapsed} />
      {!isCollapsed && <ChatRows chats={group.sessions.slice(0, shown)} {...rows} />}
      {!isCollapsed && group.sessions.length > shown && (
        <Button
          variant="text-accent"
          size="inline"
          className="mx-2.5 my-1 text-[11.5px]"
          onClick={() => setShown(shown + ROWS_AT_A_TIME)}
        >
          {t("sessionList.showMore")}
        </Button>
      )}
    </div>
  );
}
