import type { AssetChange } from "#model-results";
import { isOpinionKind, type AttributionBasis, type SpeakerRole } from "#vocabulary";
import type { SourceAttribution } from "../source-attribution.ts";
import type { RecordOrigin } from "./record-origin.ts";

/** Who speaks in the quotes of a statement. */
export type Speech = { speakers: readonly string[]; role: SpeakerRole };

/**
 * Decides whose statement it is. What the user has settled for the whole record comes first. Otherwise a
 * model's claim that the statement is the user's counts only where the source identifies the user.
 */
export function attribute(
  change: AssetChange,
  speech: Speech,
  origin: RecordOrigin,
  settled: SourceAttribution | null,
): { change: AssetChange; reliableUser: boolean } {
  if (settled) {
    const isUsersOpinion = settled.assertedBy === "user" && isOpinionKind(change.kind);
    return {
      change: {
        ...change,
        assertedBy: settled.assertedBy,
        assertedName: settled.assertedName ?? undefined,
        assertedRef: settled.assertedEntityId ?? undefined,
        attributionBasis: "source_identity",
        stance: isUsersOpinion && change.stance === "quoted" ? "undecided" : change.stance,
      },
      reliableUser: settled.assertedBy === "user",
    };
  }
  const isKnown = isKnownSpeaker(change, speech, origin);
  const attributionBasis = basisOf(change, speech, origin, isKnown);
  if (change.assertedBy !== "user" || attributionBasis !== "unknown") {
    return { change: { ...change, attributionBasis }, reliableUser: isKnown };
  }
  const [speaker, ...others] = speech.speakers.filter((name) => name !== "author");
  return {
    change: {
      ...change,
      attributionBasis,
      assertedBy: speech.speakers[0] === "author" ? "author" : "unknown",
      assertedName: change.assertedName ?? (others.length === 0 ? speaker : undefined),
    },
    reliableUser: isKnown,
  };
}

/** Whether the source itself says that the holder whom the model names is the one who speaks. */
function isKnownSpeaker(
  { assertedBy, assertedName }: AssetChange,
  { speakers, role }: Speech,
  { isUsersMessage, isOwnConversation }: RecordOrigin,
): boolean {
  if (isUsersMessage && assertedBy === "user") return true;
  if (!isOwnConversation) return false;
  if (assertedBy === "user" || assertedBy === "assistant") return role === assertedBy;
  const isOnlySpeaker = speakers.length === 1 && speakers[0] === assertedName;
  return assertedBy === "other_person" && isOnlySpeaker;
}

function basisOf(
  { assertedBy, attributionBasis }: AssetChange,
  { role }: Speech,
  { isUsersMessage, isOwnConversation }: RecordOrigin,
  isKnown: boolean,
): AttributionBasis {
  const isUserKnown = isUsersMessage || (isOwnConversation && role === "user");
  if (assertedBy === "user" && !isUserKnown) return "unknown";
  if (attributionBasis === "source_identity") return isKnown ? "source_identity" : "unknown";
  // The remaining bases, confirmation and behaviour, can't come from a record.
  return attributionBasis === "explicit" ? "explicit" : "unknown";
}
