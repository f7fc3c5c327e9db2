import { createBackendTranscriber } from "#backend";
import { RELAY_PROVIDER_ID } from "#models";
import { log } from "#platform";
import type { Transcriber } from "#records";
import { t } from "../translation.ts";
import type { LibraryOptions } from "./library-options.ts";

/** The transcriber of a library; without a backend there is none, and recordings are refused. */
export function hostTranscriber({ backend, credentials }: LibraryOptions): Transcriber | null {
  if (!backend) return null;
  // Straight from the store: a recording that is resumed at the start does not wait for the harness.
  async function accessKey(): Promise<string | undefined> {
    const credential = await credentials.read(RELAY_PROVIDER_ID);
    return credential?.type === "api_key" ? credential.key : undefined;
  }
  return createBackendTranscriber({ client: backend, accessKey, t, log });
}
