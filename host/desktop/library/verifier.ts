import type { VerifierResolver } from "#engine";
import { createVerifyRelayClient } from "#models";
import { readDesktopState } from "../desktop-state.ts";
import type { LibraryOptions } from "./library-options.ts";
import { relayOf } from "./models.ts";

/** Gives a run the maker's verifier while the user's switch is on, and where there is a backend. */
export function hostVerifierResolver(options: LibraryOptions): VerifierResolver {
  const { userData, credentials, fetch } = options;
  const relay = relayOf(options);
  const verifier = relay && createVerifyRelayClient({ baseUrl: relay.baseUrl, credentials, fetch });
  return () => (readDesktopState(userData).verifyEnabled ? verifier : null);
}
