import { wordlist } from "@scure/bip39/wordlists/english.js";
import type { CallPolicy } from "#vocabulary";

export type CredentialKind = "api_key" | "aws_access_key" | "chinese_id" | "bank_card" | "mnemonic";

export type CredentialHit = { kind: CredentialKind; match: string; index: number };

/** What looks like a credential or an identity number, and the check that tells it from other text. */
const PATTERNS: { kind: CredentialKind; pattern: RegExp; isValid?: (match: string) => boolean }[] =
  [
    { kind: "api_key", pattern: /\bsk-[A-Za-z0-9_-]{10,}\b/g },
    { kind: "aws_access_key", pattern: /\bAKIA[A-Z0-9]{16}\b/g },
    // Digits behind a decimal point are neither an identity number nor a card's.
    { kind: "chinese_id", pattern: /(?<!\d\.)\b\d{17}[\dXx]\b/g, isValid: isValidChineseId },
    // Other numbers of 13 digits are telephones, books and products. Times in any small unit begin with 1.
    {
      kind: "bank_card",
      pattern: /(?<!\d\.)\b(?:4\d{12}|[2-9]\d{13,18})\b/g,
      isValid: isValidLuhn,
    },
    // In groups, as printed on a card; the longer Chinese numbers have a fifth group.
    {
      kind: "bank_card",
      pattern: /(?<![\d-])\d{4}([ -])\d{4}\1\d{4}\1\d{4}(?:\1\d{3})?(?![\d-])/g,
      isValid: isPrintedCard,
    },
    // Its words are often numbered.
    {
      kind: "mnemonic",
      pattern: /\b[a-z]{3,8}(?:[\s\d.,)]+[a-z]{3,8}){11,}\b/gi,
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

/**
 * A wallet's recovery phrase: twelve words of the BIP-39 list in a row, which no other text has, or nothing but
 * 12 or 24 words, of which one may be misspelt.
 */
function isRecoveryPhrase(run: string): boolean {
  const words = run.toLowerCase().match(/[a-z]+/g)!;
  const strangers = words.filter((word) => !RECOVERY_WORDS.has(word));
  let inRow = 0;
  return (
    ([12, 24].includes(words.length) && strangers.length <= 1) ||
    words.some((word) => (inRow = RECOVERY_WORDS.has(word) ? inRow + 1 : 0) === 12)
  );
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
