// Prints the text that a small file of each kind becomes.
// Run: npm run bench -- file-samples
import { parseUpload } from "#records";
import { sampleDocx, samplePdf, sampleXlsx, sampleZip } from "#test/samples/files";

/**
 * Builds tiny files in memory, passes each to `parseUpload` and prints the documents that come
 * back, or the reason for a refusal. Nothing is compared: the output is meant for reading.
 */
const utf8 = (text: string) => new TextEncoder().encode(text);
const wordParagraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * The second paragraph of the answer starts like a turn of the user, which shows how a quoted
 * speaker mark comes out.
 */
const chat = [
  {
    uuid: "1",
    name: "周末",
    created_at: "2026-05-01T08:00:00Z",
    chat_messages: [
      { sender: "human", text: "去哪儿?" },
      { sender: "assistant", text: "去海边。\n\n我: 这一行是引用" },
    ],
  },
];

/**
 * The keys serve as file names. In the workbook the cells 0 and 1 point to "项目" and "Amount", and
 * the second row jumps from its first cell to C2, leaving B2 out.
 */
const samples: Record<string, Uint8Array> = {
  "english.pdf": samplePdf(["First page\nsecond line", "Second page"], "A title"),
  "中文.pdf": samplePdf(["你好,世界。\n第二行"], "年度报告"),
  "letter.docx": sampleDocx(wordParagraph("Dear Ada,") + wordParagraph("你好 &amp; 再见")),
  "budget.xlsx": sampleXlsx(
    {
      预算: `<row><c t="s"><v>0</v></c><c t="s"><v>1</v></c></row><row><c><v>1</v></c><c r="C2"><v>2.5</v></c></row>`,
    },
    ["项目", "Amount"],
  ),
  "table.csv": utf8('name;note\nAda;"two\nlines"'),
  "page.html": utf8("<head><title>Page</title></head><h1>T</h1><ul><li>a<li>b</ul><nav>menu</nav>"),
  // "你好,世界" as older Chinese programs write it.
  "gb18030.txt": Uint8Array.of(0xc4, 0xe3, 0xba, 0xc3, 0x2c, 0xca, 0xc0, 0xbd, 0xe7),
  "film.srt": utf8(
    "1\n00:00:01,000 --> 00:00:02,000\n你好\n\n2\n00:00:05,000 --> 00:00:06,000\nHello",
  ),
  "export.zip": sampleZip({ "conversations.json": JSON.stringify(chat) }),
  "broken.pdf": utf8("no PDF"),
};

for (const [name, bytes] of Object.entries(samples)) {
  // The type is left empty, so only name and bytes tell the kind.
  const result = await parseUpload({ name, mime: "", bytes });
  console.log(`\n━━ ${name}`);
  if (!result.ok) console.log(`refused: ${result.reason}`);
  else
    for (const doc of result.docs) console.log(`${doc.docFormat}, “${doc.title}”\n\n${doc.text}`);
}
