// How long a question takes to be compared with all vectors, beside a plain loop over a Float32Array.
// Run: npm run bench -- vectors [vectors]
import { EMBEDDING_DIMENSIONS as WIDTH, VectorTable } from "#recall";
import { meanings } from "./helpers/meanings.ts";

const RUNS = 21;
const count = Number(process.argv[2] ?? 200_000);
const meaningOf = meanings();

const table = new VectorTable();
const plain = new Float32Array(count * WIDTH);
for (let place = 0; place < count; place++) {
  const vector = meaningOf();
  table.add({ unitKey: JSON.stringify(["chunk", `${place}`, null, 0]), textHash: "" }, vector);
  plain.set(vector, place * WIDTH);
}

function plainLoop(vectors: Float32Array, question: Float32Array): Float32Array {
  const scores = new Float32Array(vectors.length / question.length);
  for (let place = 0; place < scores.length; place++) {
    const first = place * question.length;
    let sum = 0;
    for (let axis = 0; axis < question.length; axis++)
      sum += vectors[first + axis]! * question[axis]!;
    scores[place] = sum;
  }
  return scores;
}

/** The thread's own time, so that other programs on the computer don't count. */
function timeOf(work: () => unknown): number {
  const start = process.threadCpuUsage();
  work();
  const { user, system } = process.threadCpuUsage(start);
  return (user + system) / 1000;
}

const bare: number[] = [];
const ours: number[] = [];
for (let run = 0; run < RUNS; run++) {
  const question = meaningOf();
  bare.push(timeOf(() => plainLoop(plain, question)));
  ours.push(
    timeOf(() => table.nearest({ question: [question], minimum: 0.45, skip: 0, limit: 1000 })),
  );
}
const median = (times: number[]) => times.toSorted((a, b) => a - b)[RUNS >> 1]!;
console.log(
  `${count} vectors: the nearest in ${median(ours).toFixed(0)} ms, a plain loop in ${median(bare).toFixed(0)} ms:`,
  `${(median(ours) / median(bare)).toFixed(2)} times (yardstick: 1.5)`,
);
