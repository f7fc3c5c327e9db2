// How long large files take, how much memory, and how long they keep the event loop from anything else.
// Run: npm run bench -- file-readers
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  chunkStructured,
  createSource,
  parseUpload,
  persistChunks,
  persistLongText,
} from "#records";
import { sampleXlsx } from "#test/samples/files";
import { openTestStore } from "#test/samples/store";

/**
 * Runs the chunking, storing and parsing of large generated texts through one `measure`, which
 * reports time, growth in memory and the longest block of the event loop. Chunking works on
 * strings in memory, storing writes them to a test store, and parsing starts from files in a
 * temporary folder that is removed at the end. The three large texts are built once and shared by
 * the chunking and storing runs.
 */
const MB = 1_000_000;
/**
 * Rounds up, so the result has at least `size` characters: a piece of 8 for 300 gives 38
 * repetitions, 304 characters. Text outside ASCII takes more bytes than that in a file.
 */
const fill = (piece: string, size: number) => piece.repeat(Math.ceil(size / piece.length));

/** Runs a piece of work while a timer watches for the longest time without a turn of the event loop. */
async function measure(name: string, work: () => unknown): Promise<void> {
  let last = performance.now();
  let hold = 0;
  const look = () => {
    const now = performance.now();
    hold = Math.max(hold, now - last);
    last = now;
  };
  const timer = setInterval(look, 1);
  await new Promise((resolve) => setTimeout(resolve, 20));
  // The 20 ms before let the timer get going; what it saw until then is dropped.
  hold = 0;
  const memory = process.memoryUsage().rss;
  const start = performance.now();
  await work();
  const time = performance.now() - start;
  // Synchronous work keeps the timer from firing until it has ended. This pause lets `look` run
  // once more, and without it such a hold would go unseen.
  await new Promise((resolve) => setTimeout(resolve, 5));
  clearInterval(timer);
  // Can be negative when the process gives memory back during the work.
  const grown = (process.memoryUsage().rss - memory) / MB;
  console.log(
    `${name.padEnd(40)} ${time.toFixed(0).padStart(6)} ms, longest hold ${hold.toFixed(0).padStart(5)} ms, ${grown.toFixed(0).padStart(5)} MB more`,
  );
}

const prose = fill("这是一个句子。 And an English one.\n", 300);
const document = fill(`## Heading\n\n${prose}\n- item\n- item\n\n| a | b |\n\n`, 10 * MB);
const oneLine = fill("一二三四五六七八九十 word 😀", 10 * MB);
const chat = fill(`我: ${prose}\n\nClaude: ${prose}\n\n`, 10 * MB);
// The same calls run twice, since the first pass also pays for compiling the code.
for (const round of ["cold", "warm"]) {
  await measure(`chunk 10 MB (${round})`, () => chunkStructured(document, "markdown"));
  await measure(`chunk 10 MB on one line (${round})`, () => chunkStructured(oneLine, "plain_text"));
  await measure(`chunk 10 MB of turns (${round})`, () => chunkStructured(chat, "conversation_md"));
}

const store = openTestStore();
const texts = { markdown: document, plain_text: oneLine, conversation_md: chat } as const;
for (const persist of [persistChunks, persistLongText]) {
  for (const docFormat of ["markdown", "plain_text", "conversation_md"] as const) {
    // Each run stores into a new source, so none meets the chunks of another.
    const sourceId = createSource(store, { kind: "text", docFormat });
    const work = () => persist(store, sourceId, "u", texts[docFormat]);
    await measure(`${persist.name} 10 MB ${docFormat}`, work);
  }
}

const folder = mkdtempSync(join(tmpdir(), "kestrilon-bench-"));
async function parse(label: string, name: string, content: string | Uint8Array): Promise<void> {
  const path = join(folder, name);
  // Written before `measure` starts, so that the time covers only the parsing.
  writeFileSync(path, content);
  await measure(label, () => parseUpload({ name, mime: "", path }));
}
/**
 * One cell of each sort: an index into the shared strings, a plain number and an inline text.
 */
const cells = `<c t="s"><v>0</v></c><c><v>12.5</v></c><c t="inlineStr"><is><t>text</t></is></c>`;
const div = '<div class="x"><p>Some <b>text</b> &amp; 文字</p></div>\n';
await parse("HTML of 20 MB", "a.html", fill(div, 20 * MB));
await parse("CSV of 20 MB", "a.csv", fill('12,"a, b",文字,4.5\n', 20 * MB));
await parse(
  "XLSX of 20 MB",
  "a.xlsx",
  sampleXlsx({ s: fill(`<row>${cells}</row>`, 20 * MB) }, ["shared"]),
);
// 37,500 tags are opened and none is closed.
await parse("hostile HTML of 300 kB", "b.html", fill("<script ", 300_000));
rmSync(folder, { recursive: true });
