import type { DesktopLocale } from "#catalogue";
import type {
  BackupPreview,
  BackupRestored,
  BackupResult,
  BackupSummary,
  BackupTheme,
} from "./backup.ts";
import type {
  NotificationChange,
  NotificationChannel,
  NotificationContext,
  NotificationCounts,
  NotificationItem,
  NotificationNavigation,
  NotificationOpening,
  NotificationPage,
  NotificationPreferences,
} from "./notifications.ts";

/** Where the library is served, and the token that opens it during this run of the program. */
export interface ServerInfo {
  origin: string;
  token: string;
  /** The user's home folder. */
  home: string;
  /** There is a service that turns recordings into text; without it they are refused. */
  transcribes?: boolean;
}

export interface Profile {
  id: string;
  name: string;
  createdAt: string;
}

/** The library that every installation begins with, and the name under which it is stored. */
export const DEFAULT_PROFILE = { id: "default", name: "默认" } as const;

export interface ProfileList {
  profiles: Profile[];
  currentId: string;
}

/** What closing the window does on Windows. */
export type CloseAction = "tray" | "quit";
export type Purpose = "personal" | "work" | "team";

/** What the program remembers about its user, whatever the library. */
export interface DesktopState {
  onboardedAt: string | null;
  onboardingSkipped: boolean;
  recentCwds: string[];
  purpose: Purpose | null;
  verifyEnabled: boolean;
  identity: { name: string | null; avatar: string | null };
  locale: DesktopLocale | null;
  closeAction: CloseAction | null;
}

/** Whether the system keeps the user's keys safe, and can read those that it keeps. */
export interface SecureStorageStatus {
  available: boolean;
  decryptFailed: boolean;
}

/** Whether the maker's backend offers result verification, and whether the user has switched it on. */
export interface VerifyStatus {
  offered: boolean;
  enabled: boolean;
}

/** A release that is newer than the running program. */
export interface AvailableUpdate {
  current: string;
  version: string;
  /** Empty when the feed names no date. */
  publishedAt: string;
  notes: string;
}

export interface UpdateState {
  /** The running version. */
  current: string;
  /** Why the last check failed. */
  checkError: string | null;
  available: AvailableUpdate | null;
  /** In bytes; both 0 at first. */
  downloading: { received: number; total: number } | null;
  /** The available release waits to be installed. */
  downloaded: boolean;
  /** Why the last download or install failed. */
  error: string | null;
}

declare const types: unique symbol;

/** A question of the window to the host. */
export interface BridgeRequest<Args extends unknown[], Result> {
  kind: "request";
  channel: string;
  /** When set, every argument must be a text; a refusal begins with this name. */
  texts?: string;
  [types]?: [Args, Result];
}

/** News that the host sends to the window. */
export interface BridgePush<Payload> {
  kind: "push";
  channel: string;
  [types]?: Payload;
}

function request<Args extends unknown[], Result>(
  channel: string,
  texts?: string,
): BridgeRequest<Args, Result> {
  return { kind: "request", channel: `kestrilon:${channel}`, ...(texts && { texts }) };
}

function push<Payload>(channel: string): BridgePush<Payload> {
  return { kind: "push", channel: `kestrilon:${channel}` };
}

/**
 * Everything that window and host say to each other besides HTTP. The page finds an object of this
 * shape at `window.kestrilon`; the host answers with an object of the same shape.
 */
export const bridge = {
  getServerInfo: request<[], ServerInfo>("server-info"),
  openExternal: request<[url: string], void>("open-external", "openExternal"),
  /** Whether the maker's backend can be reached. */
  probeBackend: request<[], boolean>("probe-backend"),
  clearHttpCache: request<[], void>("clear-http-cache"),
  showItemInFolder: request<[path: string], void>("show-item-in-folder", "showItemInFolder"),
  /** Answers where the file was saved; null when the user cancelled. */
  saveTextFile: request<[{ suggestedName: string; content: string }], string | null>(
    "save-text-file",
  ),
  /** For a file too large for the bridge: its bytes then go to `saveFileRoute`. Null when the user cancelled. */
  chooseSavePlace: request<[suggestedName: string], { path: string; ticket: string } | null>(
    "choose-save-place",
  ),
  getDesktopState: request<[], DesktopState>("desktop-state"),
  markOnboardingDone: request<[skipped: boolean], DesktopState>("onboarding-done"),
  setPurpose: request<[purpose: Purpose], DesktopState>("set-purpose"),
  setIdentity: request<[change: Partial<DesktopState["identity"]>], DesktopState>("set-identity"),
  /** What the user is writing and hasn't sent. */
  draft: {
    get: request<[], string>("draft-get"),
    set: request<[text: string], void>("draft-set", "draft"),
  },
  getVerifyStatus: request<[], VerifyStatus>("verify-status"),
  setVerifyEnabled: request<[on: boolean], VerifyStatus>("set-verify-enabled"),
  getLocale: request<[], DesktopLocale>("locale"),
  setLocale: request<[locale: DesktopLocale], DesktopLocale>("set-locale"),
  /** Answers the chosen working folder, or why it can't be one; null when the user cancelled. */
  pickDirectory: request<[], { path: string } | { error: string } | null>("pick-directory"),
  listRecentCwds: request<[], string[]>("recent-cwds"),
  rememberCwd: request<[path: string], void>("remember-cwd", "rememberCwd"),
  /** Unless forced, the feed is asked at most once in ten minutes. */
  checkForUpdate: request<[force: boolean], UpdateState>("update-check"),
  downloadUpdate: request<[], void>("update-download"),
  installUpdate: request<[], void>("update-install"),
  onUpdateState: push<UpdateState>("update-state"),
  closeAction: {
    get: request<[], CloseAction | null>("close-action-get"),
    set: request<[action: CloseAction | null], CloseAction | null>("close-action-set"),
  },
  profiles: {
    list: request<[], ProfileList>("profiles-list"),
    create: request<[name: string], ProfileList>("profiles-create", "create"),
    rename: request<[id: string, name: string], ProfileList>("profiles-rename", "rename"),
    switch: request<[id: string], ProfileList>("profiles-switch", "switch"),
    delete: request<[id: string], ProfileList>("profiles-delete", "delete"),
    onChange: push<ProfileList>("profiles"),
  },
  /** While a backup or a restore has the library closed, every other request fails with "backup_busy". */
  backup: {
    prepare: request<[theme?: BackupTheme], BackupResult<BackupSummary>>("backup-prepare"),
    /** Null when the user cancelled the dialog, as for `preview`. */
    save: request<
      [options: { encrypted: boolean; password?: string; allowIncomplete?: boolean }],
      BackupResult<(BackupSummary & { path: string }) | null>
    >("backup-save"),
    /** Without `choose`, the file that was chosen last is verified again. */
    preview: request<
      [options: { password?: string; choose?: boolean }],
      BackupResult<BackupPreview | null>
    >("backup-preview"),
    restore: request<[token: string], BackupResult<BackupRestored>>("backup-restore"),
    state: request<[], { paused: boolean }>("backup-state"),
    continueProcessing: request<[], BackupResult<void>>("backup-continue"),
  },
  notifications: {
    list: request<
      [query?: { channel?: NotificationChannel; cursor?: string; limit?: number }],
      NotificationPage
    >("notifications-list"),
    counts: request<[], NotificationCounts>("notifications-counts"),
    announcement: request<[id: string], NotificationItem | null>("announcement", "announcement"),
    read: request<[id: string], NotificationCounts>("notifications-read", "notification read"),
    readAll: request<[channel: NotificationChannel], NotificationCounts>("notifications-read-all"),
    open: request<[id: string], NotificationOpening>("notifications-open", "notification open"),
    /** Answers the preferences, after the change when one is given. */
    preferences: request<[change?: Partial<NotificationPreferences>], NotificationPreferences>(
      "notifications-preferences",
    ),
    context: request<[context: NotificationContext], void>("notifications-context"),
    navigation: request<[], NotificationNavigation | null>("notifications-navigation"),
    acknowledgeNavigation: request<[id: string], void>(
      "notifications-navigation-ack",
      "notification navigation",
    ),
    onChange: push<NotificationChange>("notifications-changed"),
    onNavigate: push<NotificationNavigation>("notification-navigate"),
  },
  secureStorage: {
    status: request<[], SecureStorageStatus>("secure-storage-status"),
    onStatus: push<SecureStorageStatus>("secure-storage-status"),
  },
};

type Members<Table> = {
  [Name in keyof Table]: Table[Name] extends BridgeRequest<infer Args, infer Result>
    ? /** Fails with a "HostError": the host's words, and its `code` where it has one. */
      (...args: Args) => Promise<Result>
    : Table[Name] extends BridgePush<infer Payload>
      ? /** Returns the function that ends the listening. */
        (listener: (payload: Payload) => void) => () => void
      : Members<Table[Name]>;
};

/** `window.kestrilon`. */
export type Bridge = Members<typeof bridge> & {
  /** The operating system: "darwin", "win32" or "linux". */
  platform: string;
  /** Whether this system has a tray to close into. */
  closeAction: { available: boolean };
};

type Answers<Table> = {
  [
    Name in keyof Table as Table[Name] extends BridgePush<unknown> ? never : Name
  ]: Table[Name] extends BridgeRequest<infer Args, infer Result>
    ? /** Arguments come from outside: each is checked before use. */
      (...args: { [Key in keyof Args]: unknown }) => Result | Promise<Result>
    : Answers<Table[Name]>;
};

/** What the host does for each request. */
export type BridgeAnswers = Answers<typeof bridge>;
