/**
 * Browsers name a printed glyph by the first character that a font draws with it. For many Chinese ones
 * that is a sign for a radical: ⾏ in place of 行. Here stand those whose normal form isn't the character
 * itself, each before its character.
 */
const PAIRS =
  "⺂乛⺃乚⺅亻⺉刂⺋㔾⺎兀⺏尣⺐尢⺒巳⺓幺⺔彑⺕彐⺖忄⺘扌⺙攵⺛旡⺞歺⺠民⺡氵⺣灬⺤爫⺦丬⺨犭⺫罒⺭礻⺯糹⺰纟⺱罓⺳㓁⺹耂⺺肀⺾艹⺿艹" +
  "⻁虎⻂衤⻃覀⻄西⻅见⻆角⻈讠⻉贝⻋车⻌辶⻍辶⻎辶⻐钅⻑長⻒镸⻓长⻔门⻖阝⻘青⻙韦⻚页⻛风⻜飞⻝食⻟飠⻠饣⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤" +
  "⻨麦⻩黄⻪黾⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻱龜⻲亀㬵胶";
const CHARACTERS = new Map(PAIRS.match(/../gu)?.map(([sign = "", own = ""]) => [sign, own]));

/** Bullets at the beginning of a line come as private-use characters of a symbol font. */
const BULLET = /^[\uF000-\uF0FF]/gm;

/** A text out of a PDF with ordinary characters in place of signs that only look like them. */
export function withoutLookAlikes(text: string): string {
  const door = doorIn(text);
  return text
    .replace(/[\u2E80-\u2FD5\u2329\u232A㬵]/g, (sign) =>
      sign === "⼾" ? door : (CHARACTERS.get(sign) ?? sign.normalize("NFKC")),
    )
    .replace(BULLET, "•");
}

/** What the radical ⼾ (door) stands for: 戸 in Japanese, 戶 in Traditional and 户 in Simplified Chinese. */
function doorIn(text: string): string {
  const kana = text.match(/[ぁ-ヺ]/g)?.length ?? 0;
  if (kana > text.length / 20) return "戸";
  return /[個們國說這]/.test(text) ? "戶" : "户";
}
