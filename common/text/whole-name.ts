export function isAscii(text: string): boolean {
  return /^[ -~]*$/.test(text);
}

/** Whether a character belongs to a word in plain ASCII. */
export function isWordCharacter(character: string | undefined): boolean {
  return character !== undefined && /[a-z\d]/i.test(character);
}

/**
 * Whether a name that was found at a place in a text is meant there. Names in plain ASCII count as whole
 * words only: "log" is not mentioned by "catalog".
 */
export function isWholeName(text: string, at: number, name: string): boolean {
  return (
    !isAscii(name) || (!isWordCharacter(text[at - 1]) && !isWordCharacter(text[at + name.length]))
  );
}
