import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Tokenizer } from "@huggingface/tokenizers";
import type * as onnx from "onnxruntime-web/wasm";
import { EMBEDDING_DIMENSIONS } from "./model.ts";

const MOST_TOKENS = 128;

/** The model, ready to read: all that the rest of the program knows of what it runs on. */
export type SentenceModel = {
  countTokens: (text: string) => number;
  /** The meaning of a text as a vector of length 1. What is beyond the model's limit doesn't count. */
  embed: (text: string) => Promise<Float32Array>;
};

export type ModelPlace = {
  directory: string;
  /** The files of the WebAssembly runtime, where it can't find them itself. */
  wasmDirectory?: string | undefined;
  /** Takes that runtime although the native one would load. */
  withoutNative?: boolean | undefined;
};

type Runtime = { session: onnx.InferenceSession; Tensor: typeof onnx.Tensor };

/** Never call it in the host: ending a thread in which the native runtime calculates aborts the program. */
export async function loadSentenceModel(place: ModelPlace): Promise<SentenceModel> {
  const path = join(place.directory, "model.onnx");
  const portable = () => wasmRuntime(path, place.wasmDirectory);
  const [runtime, tokenizer] = await Promise.all([
    // There is no native build for every computer.
    place.withoutNative ? portable() : nativeRuntime(path).catch(portable),
    loadTokenizer(place.directory),
  ]);
  return {
    countTokens: (text) => tokenizer.encode(text).ids.length,
    embed: async (text) => meaning(runtime, withinLimit(tokenizer.encode(text).ids)),
  };
}

const SESSION = {
  graphOptimizationLevel: "all",
  // Errors only: warnings would be about a model that nobody here can change.
  logSeverityLevel: 3,
} as const;

async function nativeRuntime(path: string): Promise<Runtime> {
  const { InferenceSession, Tensor } = await import("onnxruntime-node");
  const session = await InferenceSession.create(path, {
    ...SESSION,
    intraOpNumThreads: 1,
    interOpNumThreads: 1,
    // Without it, processors with AVX2 but no VNNI overflow on the 8-bit weights and give other vectors.
    extra: { session: { x64quantprecision: "1" } },
  });
  return { session, Tensor };
}

async function wasmRuntime(path: string, wasmDirectory: string | undefined): Promise<Runtime> {
  const { env, InferenceSession, Tensor } = await import("onnxruntime-web/wasm");
  env.wasm.numThreads = 1;
  env.wasm.proxy = false;
  if (wasmDirectory) env.wasm.wasmPaths = pathToFileURL(join(wasmDirectory, "/")).href;
  const model = await readFile(path);
  const session = await InferenceSession.create(model, {
    ...SESSION,
    executionProviders: ["wasm"],
  });
  // The runtime has its own copy now; this one would wait long for the garbage collector.
  model.buffer.transfer(0);
  return { session, Tensor };
}

async function loadTokenizer(folder: string): Promise<Tokenizer> {
  const [tokenizer, settings] = await Promise.all(
    ["tokenizer.json", "tokenizer_config.json"].map(
      async (name) => JSON.parse(await readFile(join(folder, name), "utf8")) as object,
    ),
  );
  return new Tokenizer(tokenizer!, settings!);
}

/** Cuts off what is beyond the limit, but keeps the last token, which marks the end of a text. */
function withinLimit(ids: number[]): number[] {
  return ids.length > MOST_TOKENS ? [...ids.slice(0, MOST_TOKENS - 1), ids.at(-1)!] : ids;
}

// The model reads one text at a time. A batch would take as long, with padding on top, and the quantised
// model would give the same text another vector in another batch.
async function meaning({ session, Tensor }: Runtime, ids: number[]): Promise<Float32Array> {
  const inputs: Record<string, onnx.Tensor> = {};
  for (const name of session.inputNames) {
    inputs[name] = new Tensor("int64", inputOf(name, ids), [1, ids.length]);
  }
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

function inputOf(name: string, ids: number[]): BigInt64Array {
  const values = {
    input_ids: () => ids.map(BigInt),
    attention_mask: () => ids.map(() => 1n),
    token_type_ids: () => ids.map(() => 0n),
  }[name];
  if (!values) throw new Error("embedding_model_input");
  return BigInt64Array.from(values());
}

/** Mean pooling: the average of all tokens' vectors, at length 1. */
function mean(output: onnx.Tensor | undefined): Float32Array {
  const isUsable =
    output?.type === "float32" &&
    (output.dims.length === 2 || output.dims.length === 3) &&
    output.dims.at(-1) === EMBEDDING_DIMENSIONS;
  if (!isUsable) throw new Error("embedding_model_output");
  const values = output.data as Float32Array;
  const sum = new Float64Array(EMBEDDING_DIMENSIONS);
  for (let at = 0; at < values.length; at++) sum[at % EMBEDDING_DIMENSIONS]! += values[at]!;
  const length = Math.hypot(...sum);
  if (!(length > 0 && length < Infinity)) throw new Error("embedding_invalid_vector");
  return Float32Array.from(sum, (value) => value / length);
}
