import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Tokenizer } from "@huggingface/tokenizers";
import * as onnx from "onnxruntime-web/wasm";
import { EMBEDDING_DIMENSIONS } from "./model.ts";

const MOST_TOKENS = 128;

/** The model, ready to read: all that the rest of the program knows of what it runs on. */
export type SentenceModel = {
  countTokens: (text: string) => number;
  /** The meaning of a text as a vector of length 1. What is beyond the model's limit doesn't count. */
  embed: (text: string) => Promise<Float32Array>;
};

/** Loads the model from its folder. `wasmDirectory` holds the runtime's files where it can't find them itself. */
export async function loadSentenceModel(
  folder: string,
  wasmDirectory?: string,
): Promise<SentenceModel> {
  onnx.env.wasm.numThreads = 1;
  onnx.env.wasm.proxy = false;
  if (wasmDirectory) onnx.env.wasm.wasmPaths = pathToFileURL(join(wasmDirectory, "/")).href;
  const [model, tokenizer] = await Promise.all([
    readFile(join(folder, "model.onnx")),
    loadTokenizer(folder),
  ]);
  const session = await onnx.InferenceSession.create(model, {
    executionProviders: ["wasm"],
    graphOptimizationLevel: "all",
    // Warnings about a model that nobody here can change.
    logSeverityLevel: 3,
  });
  // The runtime has its own copy now; this one would wait long for the garbage collector.
  model.buffer.transfer(0);
  return {
    countTokens: (text) => tokenizer.encode(text).ids.length,
    embed: async (text) => meaning(session, withinLimit(tokenizer.encode(text).ids)),
  };
}

async function loadTokenizer(folder: string): Promise<Tokenizer> {
  const [tokenizer, settings] = await Promise.all(
    ["tokenizer.json", "tokenizer_config.json"].map(
      async (name) => JSON.parse(await readFile(join(folder, name), "utf8")) as object,
    ),
  );
  return new Tokenizer(tokenizer!, settings!);
}

/** The last token closes the text, so it stays. */
function withinLimit(ids: number[]): number[] {
  return ids.length > MOST_TOKENS ? [...ids.slice(0, MOST_TOKENS - 1), ids.at(-1)!] : ids;
}

// Texts pass one by one. Together they would take as long, with padding on top, and the quantised model
// would give the same text another vector in other company.
async function meaning(session: onnx.InferenceSession, ids: number[]): Promise<Float32Array> {
  const inputs: Record<string, onnx.Tensor> = {};
  for (const name of session.inputNames) inputs[name] = inputOf(name, ids);
  const outputs = await session.run(inputs);
  try {
    const output =
      outputs["last_hidden_state"] ??
      outputs["token_embeddings"] ??
      outputs[session.outputNames[0] ?? ""];
    return mean(output);
  } finally {
    for (const tensor of [...Object.values(inputs), ...Object.values(outputs)]) tensor.dispose();
  }
}

function inputOf(name: string, ids: number[]): onnx.Tensor {
  const values = {
    input_ids: () => ids.map(BigInt),
    attention_mask: () => ids.map(() => 1n),
    token_type_ids: () => ids.map(() => 0n),
  }[name];
  if (!values) throw new Error("embedding_model_input");
  return new onnx.Tensor("int64", BigInt64Array.from(values()), [1, ids.length]);
}

/** The middle of all tokens, at distance 1. */
function mean(output: onnx.Tensor | undefined): Float32Array {
  const isUsable =
    output?.type === "float32" &&
    (output.dims.length === 2 || output.dims.length === 3) &&
    output.dims.at(-1) === EMBEDDING_DIMENSIONS;
  if (!isUsable) throw new Error("embedding_model_output");
  const values = output.data as Float32Array;
  const sum = new Float64Array(EMBEDDING_DIMENSIONS);
  for (const [at, value] of values.entries()) sum[at % EMBEDDING_DIMENSIONS]! += value;
  const length = Math.hypot(...sum);
  if (!(length > 0 && length < Infinity)) throw new Error("embedding_invalid_vector");
  return Float32Array.from(sum, (value) => value / length);
}
