import { homedir } from "node:os";
import { isAbsolute } from "node:path";
import { bridge, SUPPORT_MAILTO, type BridgeAnswers } from "#api";
import type { BackupController } from "#backup";
import { isDesktopLocale } from "#catalogue";
import { log, showItemInFolder, stackOf } from "#platform";
import { isObject } from "#text";
import type { UpdateAnswers } from "../app-updater.ts";
import { markOnboarded, readDesktopState, setCloseAction, setPurpose } from "../desktop-state.ts";
import { keepDraft, readDraft } from "../draft.ts";
import { setIdentity } from "../identity.ts";
import type { LargeSaves } from "../large-saves.ts";
import type { Libraries } from "../library/libraries.ts";
import type { ProgramRun } from "../library/library-options.ts";
import { notificationAnswers } from "../notifications/answers.ts";
import type { Notifications } from "../notifications/notifications.ts";
import { profileChanges } from "../profile-changes.ts";
import { readProfiles } from "../profiles.ts";
import { saveTextFile } from "../save-file.ts";
import { getDesktopLocale, initLocale, setLocale } from "../translation.ts";
import { verifySwitch } from "../verify-switch.ts";
import type { MainWindow } from "../window/main-window.ts";
import type { OutsideLinks } from "../window/outside-links.ts";
import { folderPicker, recentCwds, rememberCwd } from "../working-folder.ts";
import { backupAnswers } from "./backup-answers.ts";

interface Desktop extends Pick<ProgramRun, "userData" | "secureStorage" | "external" | "backend"> {
  platform: NodeJS.Platform;
  libraries: Libraries;
  window: Pick<MainWindow, "broadcast" | "clearHttpCache">;
  links: OutsideLinks;
  updates: UpdateAnswers;
  largeSaves: LargeSaves;
  backups: BackupController;
  notifications?: Notifications | null;
  /** Folders that stand in for the folder dialog's answers. */
  scriptedFolders?: string | undefined;
}

function text(value: unknown, refusal: string): string {
  if (typeof value !== "string") throw new Error(refusal);
  return value;
}

function absolutePath(value: unknown, operation: string): string {
  if (typeof value !== "string" || !isAbsolute(value))
    throw new Error(`${operation} 只接受绝对路径`);
  return value;
}

/** What the host does for each request of the window. */
export function bridgeAnswers(desktop: Desktop): BridgeAnswers {
  const { userData, secureStorage, platform, libraries, window, links } = desktop;
  const center = desktop.notifications?.center;
  const profiles = profileChanges({ ...desktop, center }, libraries, (list) =>
    window.broadcast(bridge.profiles.onChange.channel, list),
  );
  const { verifyStatus, setVerifyEnabled } = verifySwitch(userData, desktop.backend);
  return {
    async getServerInfo() {
      await libraries.settled();
      const server = libraries.current()?.server;
      if (!server) throw new Error("local server 尚未启动");
      const { origin, token } = server;
      return { origin, token, home: homedir(), transcribes: desktop.backend !== null };
    },
    async openExternal(url) {
      const web = typeof url === "string" ? links.webTarget(url) : null;
      const address = url === SUPPORT_MAILTO ? SUPPORT_MAILTO : web;
      if (!address) throw new Error("不支持此外部链接");
      await links.open(address);
    },
    probeBackend: () => desktop.backend?.probe() ?? false,
    clearHttpCache: () => window.clearHttpCache("清除记忆后"),
    showItemInFolder: (path) => showItemInFolder(absolutePath(path, "showItemInFolder"), platform),
    saveTextFile(file) {
      const { suggestedName, content } = isObject(file) ? file : {};
      if (typeof suggestedName !== "string" || typeof content !== "string")
        throw new Error("saveTextFile 需要 suggestedName 与 content");
      return saveTextFile({ suggestedName, content }, platform);
    },
    chooseSavePlace: (name) => desktop.largeSaves.choose(text(name, "chooseSavePlace 需要文件名")),

    getDesktopState: () => readDesktopState(userData),
    markOnboardingDone: (skipped) => markOnboarded(userData, skipped === true),
    setPurpose: (purpose) => setPurpose(userData, purpose),
    setIdentity: (change) => setIdentity(userData, isObject(change) ? change : {}),
    draft: {
      get: () => readDraft(userData),
      set: (written) => keepDraft(userData, text(written, "draft 需要文字")),
    },
    getVerifyStatus: verifyStatus,
    setVerifyEnabled,
    getLocale: getDesktopLocale,
    setLocale(locale) {
      if (!isDesktopLocale(locale)) throw new Error(`Unknown language: ${String(locale)}`);
      return setLocale(userData, locale);
    },

    pickDirectory: folderPicker(userData, platform, desktop.scriptedFolders),
    listRecentCwds: () => recentCwds(userData),
    rememberCwd: (path) => rememberCwd(userData, absolutePath(path, "rememberCwd")),

    ...desktop.updates,
    closeAction: {
      get: () => readDesktopState(userData).closeAction,
      set(action) {
        if (action !== "tray" && action !== "quit" && action !== null)
          throw new Error("closeAction 只接受 tray / quit / null");
        return setCloseAction(userData, action).closeAction;
      },
    },
    profiles: {
      list: () => readProfiles(userData),
      create: (name) => profiles.createProfile(text(name, "create 需要字符串名字")),
      rename(id, name) {
        const refusal = "rename 需要字符串 id 与名字";
        return profiles.renameProfile(text(id, refusal), text(name, refusal));
      },
      switch: (id) => profiles.switchProfile(text(id, "switch 需要字符串 id")),
      delete: (id) => profiles.deleteProfile(text(id, "delete 需要字符串 id")),
    },
    backup: backupAnswers({
      backups: desktop.backups,
      platform,
      inMaintenance: libraries.inMaintenance,
      onRestored() {
        initLocale(userData);
        window.broadcast(bridge.profiles.onChange.channel, readProfiles(userData));
        // The restore has succeeded, whatever becomes of the old notifications.
        Promise.try(() => center?.clearAllMemories()).catch((error: unknown) =>
          log(`通知出错:${stackOf(error)}`),
        );
      },
    }),
    notifications: notificationAnswers(desktop.notifications),
    secureStorage: {
      status: secureStorage.status,
    },
  };
}
