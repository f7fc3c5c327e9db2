/** A picture, PDF or archive under a text's name: what is compressed is full of control characters. */
export function isBinary(text: string): boolean {
  const sample = text.slice(0, 10_000).replaceAll("\0", "");
  const strange = sample.match(/(?!\s)\p{Cc}|\uFFFD/gu) ?? [];
  return strange.length > sample.length / 10;
}

/** Signs of scripts that few people write. */
const RARE = /[\u0530-\u1DFF\u2C00-\u2E7F\u3400-\u4DBF\uA000-\uABFF]/g;

/**
 * A PDF that doesn't map its glyphs to Unicode: read as characters, their numbers belong to dozens of scripts.
 * Where people write in as many, each script has words of its own.
 */
export function isGarbled(text: string): boolean {
  const beginning = text.slice(0, 10_000);
  if (isNumbered(beginning)) return true;
  const scripts = Array.from(beginning.match(RARE) ?? [], (sign) =>
    /[\u3400-\u4DBF]/.test(sign) ? "rare Chinese" : sign.charCodeAt(0) >> 8,
  );
  const changes = scripts.filter((script, at) => script !== scripts[at - 1]).length;
  const isMixed = new Set(scripts).size > 8 && changes > scripts.length / 2;
  return isMixed && scripts.length > beginning.length / 10;
}

/**
 * A font with few glyphs may number them as they come, so each new sign is the one after the last: "!"#$%&%'(#)".
 * Elsewhere only letters and digits are listed in their order.
 */
function isNumbered(text: string): boolean {
  const signs = Array.from(text.replace(/\s/g, ""));
  const fresh = [...new Set(signs)];
  const following = new Set(
    fresh.filter((sign, at) => sign.charCodeAt(0) - 1 === fresh[at - 1]?.charCodeAt(0)),
  );
  const count = signs.filter((sign) => following.has(sign)).length;
  return count > signs.length / 2 && /[^\p{L}\p{N}]{4}/u.test([...following].join(""));
}
