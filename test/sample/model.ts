import { readingModel, stageOf, windowOf } from "../reading-model.ts";
import { LIFE, pictureOf, TOPICS, type LifeRecord } from "../samples/life/index.ts";
import { result, type Answer, type VendorRequest } from "../stand-in-vendor.ts";
import { chatAnswer } from "./chatting.ts";

/** Not of the form that was asked for, as small models answer. */
const USELESS = {
  skill: "knowledge-extract",
  summary: "A quote.",
  memory_events: "none",
  assets: 7,
};

/**
 * The sample's model, for `vendor.otherwise`. It reads the life's records as written down beside them
 * and any other text as `readingModel` does; in a chat it recalls and cites what it finds.
 */
export async function sampleModel(request: VendorRequest): Promise<Answer> {
  const tools = (request.body.tools ?? []) as { function: { name: string } }[];
  if (tools.some((tool) => tool.function.name === "recall")) return chatAnswer(request);
  const messages = JSON.stringify(request.body.messages);
  if (messages.includes('"image_url"')) return describePicture(messages);
  const topic =
    request.system.includes("主题名") &&
    TOPICS.find(({ keyword }) => request.text.includes(keyword));
  if (topic) return result({ name: topic.name, description: topic.description });
  return readLife(request) ?? readingModel(request);
}

async function describePicture(messages: string): Promise<string> {
  for (const record of LIFE) {
    if (!("svg" in record)) continue;
    if (messages.includes((await pictureOf(record)).toString("base64"))) return record.shows;
  }
  return "A picture without any writing.";
}

function readLife(request: VendorRequest): Answer | null {
  const stage = stageOf(request);
  if (stage === "read") {
    const record = LIFE.find((one) => isRead(one, windowOf(request)));
    return record ? result(answerFor(record)) : null;
  }
  if (stage !== "finalize") return null;
  const reading = LIFE.find(
    ({ reading }) => reading && request.text.includes(reading.summary),
  )?.reading;
  return reading
    ? result({ summary: reading.summary, title: reading.title ?? "", tags: reading.tags })
    : null;
}

/** A record is known by its first quotes, and the one without an answer by its first line. */
function isRead(record: LifeRecord, text: string): boolean {
  if (record.reading)
    return record.reading.assets
      .slice(0, 2)
      .every(({ evidence }) => text.includes(evidence![0]!.quote));
  return "content" in record && text.includes(String(record.content).split("\n", 1)[0]!);
}

function answerFor(record: LifeRecord): object {
  if (!record.reading) return USELESS;
  const { title: _, assets, ...rest } = record.reading;
  const speaker = {
    assertedBy: "told" in record ? "user" : "author",
    attributionBasis: "source_identity",
  };
  return {
    skill: "knowledge-extract",
    ...rest,
    assets: assets.map((asset) => ({ ...speaker, ...asset })),
  };
}
