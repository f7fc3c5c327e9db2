// Finds the quotes of one extraction window.
// Run: npm run bench -- quotes
import { quoteLocator } from "#memory";
import { SeededRandom } from "./helpers/random.ts";
import { Words } from "./helpers/words.ts";

/**
 * The seed is fixed, so every run measures the same text and the same quotes. Another order of
 * draws, such as a new case in the middle, changes the quotes after it.
 */
const random = new SeededRandom(7);
const words = new Words(random);
const text = words.text(8000).slice(0, 12_000);
/**
 * The chunks follow each other without overlap, the last from 10,800 to 12,000, so a quote may
 * begin in one and end in the next.
 */
const chunks = Array.from({ length: 10 }, (_, index) => ({
  chunkId: String(index),
  content: text.slice(index * 1200, (index + 1) * 1200),
}));

/**
 * The length must be smaller than the text's, or no range is left to draw the start from.
 */
function quote(length: number): string {
  const start = random.below(text.length - length);
  return text.slice(start, start + length);
}

/** As a model retells a text: every so often a character is another one, or missing. */
function reworded(original: string): string {
  // About one character in twelve changes, and about half of those vanish. Of 590 characters some
  // 49 are touched and some 25 are lost.
  return Array.from(original, (character) =>
    random.below(12) > 0 ? character : random.pick(["", "某"]),
  ).join("");
}

/**
 * Draws twice the length, since removing spaces and full stops shortens the passage: 4,000
 * characters are cut down to 2,000.
 */
const withoutPunctuation = (length: number) =>
  quote(length * 2)
    .replace(/[\s。]/g, "")
    .slice(0, length);

const cases = {
  "49 exact quotes": Array.from({ length: 49 }, () => quote(20 + random.below(60))),
  "10 reworded quotes": Array.from({ length: 10 }, () => reworded(quote(30 + random.below(90)))),
  "1 quote of 2,000 characters without punctuation": [reworded(withoutPunctuation(2000))],
  "10 reworded quotes of 590 characters without punctuation": Array.from({ length: 10 }, () =>
    reworded(withoutPunctuation(590)),
  ),
  "10 invented quotes of 110 characters": Array.from({ length: 10 }, () =>
    words
      .text(200)
      .replace(/[\s。]/g, "")
      .slice(0, 110),
  ),
};

for (const [name, quotes] of Object.entries(cases)) {
  // Made anew for each case and outside the timed part, so that nothing it may keep from one
  // case's quotes speeds up the next.
  const locate = quoteLocator(chunks);
  const found = quotes.map((quote) => {
    const start = performance.now();
    const { status } = locate(quote);
    return { status, time: performance.now() - start };
  });
  const times = found.map(({ time }) => time);
  const total = times.reduce((sum, time) => sum + time, 0);
  const matched = found.filter(({ status }) => status === "matched").length;
  // The host waits for one quote at a time.
  const longest = Math.max(...times).toFixed(1);
  console.log(`${name}: ${total.toFixed(1)} ms, at most ${longest} at once, ${matched} found`);
}
