import { wordlist } from "@scure/bip39/wordlists/english.js";
import type { CallPolicy } from "#vocabulary";

export type CredentialKind = "api_key" | "aws_access_key" | "chinese_id" | "bank_card" | "mnemonic";

export type CredentialHit = { kind: CredentialKind; match: string; index: number };

/** Where a number begins: not behind a decimal point, but right behind the number of a line, as in "1.6222…". */
const START = String.raw`(?:(?<!\d\.)|(?<=^ *[1-9]\d?\.))\b`;

/** What looks like a credential or an identity number, and the check that tells it from other text. */
const PATTERNS: { kind: CredentialKind; pattern: RegExp; isValid?: (match: string) => boolean }[] =
  [
    { kind: "api_key", pattern: /\bsk-[A-Za-z0-9_-]{10,}\b/g },
    { kind: "aws_access_key", pattern: /\bAKIA[A-Z0-9]{16}\b/g },
    {
      kind: "chinese_id",
      pattern: new RegExp(String.raw`${START}\d{17}[\dXx]\b`, "gm"),
      isValid: isValidChineseId,
    },
    // The beginnings and lengths of cards' numbers. Telephones, books, devices and times have others.
    {
      kind: "bank_card",
      pattern: new RegExp(
        String.raw`${START}(?:4\d{12}|3[0689]\d{12}|3[47]\d{13}|(?:2[2-7]|[3-9]\d)\d{14,17})\b`,
        "gm",
      ),
      isValid: isValidLuhn,
    },
    // In groups, as printed on a card; the longer Chinese numbers have a fifth group.
    {
      kind: "bank_card",
      pattern: /(?<![\d-])\d{4}([ -])\d{4}\1\d{4}\1\d{4}(?:\1\d{3})?(?![\d-])/g,
      isValid: isPrintedCard,
    },
    // Its words may be numbered, or stand in a list or table.
    {
      kind: "mnemonic",
      pattern: /\b[a-z]{3,8}(?:[\s\d.,:、)|#*-]+[a-z]{3,8}){11,}\b/gi,
      isValid: isRecoveryPhrase,
    },
  ];

/** The credentials and identity numbers in a text; none means that it may be shown. */
export function scanCredentials(text: string): CredentialHit[] {
  return PATTERNS.flatMap(({ kind, pattern, isValid }) =>
    Array.from(text.matchAll(pattern), ({ 0: match, index }) => ({ kind, match, index })).filter(
      ({ match }) => isValid?.(match) ?? true,
    ),
  );
}

/** Text with a credential is only for readers that may see sensitive material. */
export function callPolicyForText(text: string): CallPolicy {
  return scanCredentials(text).length > 0 ? "soft_only" : "normal";
}

const RECOVERY_WORDS = new Set(wordlist);

const SHORTEST_PHRASE = 12;

/**
 * A wallet's recovery phrase: as many words in a row as the shortest has, all of the BIP-39 list but one, which may be
 * misspelt. Other texts hardly ever have that.
 */
function isRecoveryPhrase(run: string): boolean {
  const words = run.toLowerCase().match(/[a-z]+/g)!;
  let known = 0;
  return words.some((word, at) => {
    known += Number(RECOVERY_WORDS.has(word));
    known -= Number(RECOVERY_WORDS.has(words[at - SHORTEST_PHRASE] ?? ""));
    return known >= SHORTEST_PHRASE - 1 && at >= SHORTEST_PHRASE - 1;
  });
}

const ID_WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2];

/** The check character of GB 11643-1999. */
function isValidChineseId(id: string): boolean {
  const sum = ID_WEIGHTS.reduce((sum, weight, at) => sum + weight * Number(id[at]), 0);
  return "10X98765432"[sum % 11] === id.at(-1)!.toUpperCase();
}

/** A card number in groups, and not a row of years such as "2021 2022 2023 2024". */
function isPrintedCard(groups: string): boolean {
  const areYears = groups.split(/[ -]/).every((group) => /^(?:19|20)/.test(group));
  return !areYears && isValidLuhn(groups.replace(/\D/g, ""));
}

/** The check digit of payment cards. */
function isValidLuhn(number: string): boolean {
  const digits = Array.from(number, Number).toReversed();
  const sum = digits.reduce((sum, digit, at) => {
    const value = at % 2 === 0 ? digit : digit * 2;
    return sum + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}
