import type { PlovikImportReceipt, PlovikMeetingPackage } from "#api";

export const TIMES = {
  /** A stream that has been silent so long is dead. */
  heartbeatMs: 60_000,
  retryBaseMs: 1000,
  /** The deliveries are also listed without an event. */
  pollMs: 300_000,
  claimMs: 2500,
};

/** Lets tests use a stand-in service on this computer, with shorter times. */
export type PlovikTuning = Partial<typeof TIMES> & { allowLoopbackHttp?: boolean };

export interface PlovikCredentials {
  read(): Promise<string | null>;
  write(text: string): Promise<void>;
  clear(): Promise<void>;
}

export interface PlovikOptions {
  endpoint: string;
  profileId: string;
  profileName: string;
  deviceName: string;
  credentials: PlovikCredentials;
  tuning?: PlovikTuning | undefined;
}

export type ImportDelivery = (
  meeting: PlovikMeetingPackage,
  signal: AbortSignal,
) => Promise<PlovikImportReceipt>;
