import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  EMBEDDING_DIMENSIONS,
  EMBEDDING_MODEL_REVISION,
  setModelFiles,
  type ModelFile,
} from "#recall";
import { onnxModel } from "./onnx-model.ts";

/** Words of one list mean the same to the small model, those of two have nothing in common. */
const MEANINGS = [
  ["kiln", "furnace", "窑"],
  ["pottery", "ceramics", "陶器"],
  ["sea", "ocean", "海"],
  ["doctor", "physician", "医生"],
  ["bicycle", "bike", "自行车"],
  ["rain", "drizzle", "雨"],
];
/** A text of these words alone has no meaning: the model can't turn it into a vector. */
const MEANINGLESS = ["<pad>", "<s>", "</s>", "hm"];
const VOCABULARY_SIZE = 64;

type ModelFiles = Record<"model.onnx" | "tokenizer.json" | "tokenizer_config.json", Uint8Array>;

/** The files of a sentence model that knows a few words; any other word is the same to it. */
export function smallModel(): ModelFiles {
  const vectors = ["<unk>", ...MEANINGS.flat()].map((word, index) => {
    const vector = new Float32Array(EMBEDDING_DIMENSIONS);
    vector[MEANINGS.findIndex((meaning) => meaning.includes(word)) + 1] = 1;
    // Not quite the same, so that the word itself is nearer than another for it.
    vector[100 + MEANINGLESS.length + index] = 0.1;
    return [word, vector] as const;
  });
  return wordModel(new Map(vectors));
}

/** The files of a sentence model that takes the mean of its words' vectors; "<unk>" stands for all others. */
export function wordModel(
  vectors: ReadonlyMap<string, Float32Array>,
  normalizer: object = { type: "Lowercase" },
): ModelFiles {
  const words = [...MEANINGLESS, ...vectors.keys()];
  const vocabulary = Object.fromEntries(words.map((word, id) => [word, id]));
  const size = Math.max(words.length, VOCABULARY_SIZE);
  const table = new Float32Array(size * EMBEDDING_DIMENSIONS);
  for (const [word, vector] of vectors) table.set(vector, vocabulary[word]! * EMBEDDING_DIMENSIONS);
  return {
    "model.onnx": onnxModel({
      inputs: [{ name: "input_ids", type: "int64", shape: ["texts", "tokens"] }],
      outputs: [
        {
          name: "last_hidden_state",
          type: "float",
          shape: ["texts", "tokens", EMBEDDING_DIMENSIONS],
        },
      ],
      operators: [
        { type: "Gather", inputs: ["table", "input_ids"], outputs: ["last_hidden_state"] },
      ],
      weights: [
        {
          name: "table",
          type: "float",
          shape: [size, EMBEDDING_DIMENSIONS],
          data: table,
        },
      ],
    }),
    "tokenizer.json": json(tokenizer(vocabulary, normalizer)),
    "tokenizer_config.json": json({ pad_token: "<pad>", unk_token: "<unk>" }),
  };
}

/** The same as files of a model folder, to be fetched from below these addresses. */
export function smallModelFiles(...addresses: string[]): ModelFile[] {
  return filesOf(Object.entries(smallModel()), addresses);
}

/** From now on this process takes the model that lies in a cache folder for the real one. */
export function lendModel(cacheDir: string): void {
  const folder = join(cacheDir, EMBEDDING_MODEL_REVISION);
  const files = readdirSync(folder).map(
    (name) => [name, readFileSync(join(folder, name))] as const,
  );
  process.env["KESTRILON_EMBEDDING_CACHE_DIR"] = cacheDir;
  setModelFiles(filesOf(files, []));
}

function filesOf(files: (readonly [string, Uint8Array])[], addresses: string[]): ModelFile[] {
  return files.map(([name, bytes]) => ({
    name,
    size: bytes.length,
    digest: createHash("sha256").update(bytes).digest("hex"),
    digestOf: "content",
    urls: addresses.map((address) => `${address}/${name}`),
  }));
}

/** Puts a small model where a cache folder holds the real one. */
export function putSmallModel(cacheDir: string, model = smallModel()): void {
  const folder = join(cacheDir, EMBEDDING_MODEL_REVISION);
  mkdirSync(folder, { recursive: true });
  for (const [name, bytes] of Object.entries(model)) writeFileSync(join(folder, name), bytes);
}

function tokenizer(vocabulary: Record<string, number>, normalizer: object) {
  const framed = [
    { SpecialToken: { id: "<s>", type_id: 0 } },
    { Sequence: { id: "A", type_id: 0 } },
    { SpecialToken: { id: "</s>", type_id: 0 } },
  ];
  return {
    version: "1.0",
    added_tokens: ["<pad>", "<s>", "</s>", "<unk>"].map((content) => ({
      id: vocabulary[content],
      content,
      special: true,
      single_word: false,
      lstrip: false,
      rstrip: false,
      normalized: false,
    })),
    normalizer,
    pre_tokenizer: { type: "Whitespace" },
    post_processor: {
      type: "TemplateProcessing",
      single: framed,
      pair: framed,
      special_tokens: Object.fromEntries(
        ["<s>", "</s>"].map((id) => [id, { id, ids: [vocabulary[id]], tokens: [id] }]),
      ),
    },
    decoder: null,
    model: { type: "WordLevel", vocab: vocabulary, unk_token: "<unk>" },
  };
}

function json(value: unknown): Uint8Array {
  return new TextEncoder().encode(JSON.stringify(value));
}
