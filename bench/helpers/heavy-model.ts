/*
 * Writes a model folder whose tokenizer and network are filled from seeded random numbers, and
 * returns the name, size and digest of each file. The small test model supplies the starting
 * files; its network is replaced whole, its tokenizer only in part. The pieces and the network's
 * embedding table are built apart but share one size, because a piece's position in the list is
 * the row that is looked up for it.
 */
import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { EMBEDDING_DIMENSIONS as WIDTH, EMBEDDING_MODEL_REVISION, type ModelFile } from "#recall";
import { onnxModel, type Operator, type Tensor } from "#test/onnx-model";
import { smallModel } from "#test/small-model";
import { SeededRandom } from "./random.ts";

const LAYERS = 12;
const VOCABULARY = 250_002;

/**
 * Puts a model into a cache folder that is as large as the real one and has as much to calculate for each
 * token, with pieces and weights that mean nothing.
 */
export function putHeavyModel(cacheDir: string): ModelFile[] {
  const folder = join(cacheDir, EMBEDDING_MODEL_REVISION);
  mkdirSync(folder, { recursive: true });
  const files = { ...smallModel(), "model.onnx": heavyModel() };
  const tokenizer = JSON.parse(Buffer.from(files["tokenizer.json"]).toString()) as object;
  const spaces = { type: "Metaspace", replacement: "▁", add_prefix_space: true };
  // The unknown piece is named by position: "<unk>" stands fifth in the vocabulary, so its id is
  // 4. Reordering the first pieces would break this.
  const model = { type: "Unigram", unk_id: 4, vocab: vocabulary() };
  files["tokenizer.json"] = Buffer.from(
    JSON.stringify({ ...tokenizer, pre_tokenizer: spaces, model }),
  );
  // Size and digest come from the very bytes that are written, so the returned list matches the
  // folder.
  return Object.entries(files).map(([name, bytes]) => {
    writeFileSync(join(folder, name), bytes);
    const digest = createHash("sha256").update(bytes).digest("hex");
    return { name, size: bytes.length, digest, digestOf: "content", urls: [] };
  });
}

/** It begins as the small model's does, then come all single characters and pieces of several letters. */
function vocabulary(): [piece: string, score: number][] {
  const random = new SeededRandom(1);
  const letters = "abcdefghijklmnopqrstuvwxyz".split("");
  const pieces = new Set(["<pad>", "<s>", "</s>", "hm", "<unk>", "▁", "。", ...letters]);
  for (let code = 0x4e00; code < 0xa000; code++) pieces.add(String.fromCodePoint(code));
  // The set ignores a repeated piece, so the loop counts distinct ones and stops exactly at the
  // limit. 33 fixed pieces and 20,992 characters come first, which leaves 228,977 to draw.
  while (pieces.size < VOCABULARY) {
    const piece = Array.from({ length: 2 + random.below(7) }, () => random.pick(letters)).join("");
    pieces.add(random.next() < 0.5 ? `▁${piece}` : piece);
  }
  return Array.from(pieces, (piece) => [piece, -8 - random.next() * 6]);
}

function heavyModel(): Uint8Array {
  const random = new SeededRandom(1);
  const operators: Operator[] = [];
  const weights: Tensor[] = [];
  // Weights and results share this counter, so no two names end in the same number.
  let count = 0;

  function weight(type: "float" | "int8", shape: number[], value: () => number): string {
    const name = `w${count++}`;
    // An empty shape gives a size of 1, which is how the scalar below gets its single value.
    const size = shape.reduce((product, side) => product * side, 1);
    const data = type === "float" ? new Float32Array(size) : new Int8Array(size);
    for (let at = 0; at < size; at++) data[at] = value();
    weights.push({ name, type, shape, data });
    return name;
  }
  function apply(type: string, inputs: string[], outputs = 1, attributes = {}): string[] {
    const names = Array.from({ length: outputs }, () => `v${count++}`);
    // Operators are listed in the order of the calls, so each one stands after those whose results
    // it takes.
    operators.push({ type, inputs, outputs: names, attributes });
    return names;
  }

  const scale = weight("float", [], () => 0.001);
  const ones = weight("float", [WIDTH], () => 1);
  /** A product with 8-bit weights, as the real model calculates it. */
  function multiply(input: string, from: number, to: number): string {
    const matrix = weight("int8", [from, to], () => random.below(200) - 100);
    // Each matrix has a zero point of its own: the native runtime rewrites them, and fails on a shared one.
    const zero = weight("int8", [to], () => 0);
    const [small, factor, shift] = apply("DynamicQuantizeLinear", [input], 3);
    const [product] = apply("MatMulInteger", [small!, matrix, shift!, zero]);
    const [float] = apply("Cast", [product!], 1, { to: 1 });
    // The integer product is brought back to floats with the input's own factor times the weights'
    // scale: 5,000 with a factor of 0.02 becomes 5,000 × 0.02 × 0.001 = 0.1.
    const [unit] = apply("Mul", [factor!, scale]);
    return apply("Mul", [float!, unit!])[0]!;
  }
  function addTo(state: string, change: string): string {
    // Normalizing after each sum keeps the values in range through all the layers.
    return apply("LayerNormalization", [apply("Add", [state, change])[0]!, ones])[0]!;
  }

  const table = weight("int8", [VOCABULARY, WIDTH], () => random.below(200) - 100);
  let [state] = apply("Cast", apply("Gather", [table, "input_ids"]), 1, { to: 1 });
  for (let layer = 0; layer < LAYERS; layer++) {
    // A layer makes six products: these three, one on their sum, and two that widen the state
    // fourfold and narrow it again. Together their matrices hold 12 × WIDTH × WIDTH bytes.
    const [one, two, three] = [1, 2, 3].map(() => multiply(state!, WIDTH, WIDTH));
    const [mixed] = apply("Sum", [one!, two!, three!]);
    state = addTo(state!, multiply(mixed!, WIDTH, WIDTH));
    const [wide] = apply("Relu", [multiply(state, WIDTH, 4 * WIDTH)]);
    state = addTo(state, multiply(wide!, 4 * WIDTH, WIDTH));
  }
  // Pushed directly because apply invents its output names, and this one must match the declared
  // output.
  operators.push({ type: "Identity", inputs: [state!], outputs: ["last_hidden_state"] });
  const shape = ["texts", "tokens"];
  return onnxModel({
    inputs: [{ name: "input_ids", type: "int64", shape }],
    outputs: [{ name: "last_hidden_state", type: "float", shape: [...shape, WIDTH] }],
    operators,
    weights,
  });
}
