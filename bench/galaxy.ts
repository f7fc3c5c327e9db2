// How long a large galaxy takes to lay out and to draw, beside a bare canvas with as many glows and
// discs, and whether it rests when nobody sees it.
// Run: npm run bench -- galaxy [nodes] [seconds]
import { setTimeout as wait } from "node:timers/promises";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { layoutGalaxy } from "../window/features/graph/layout/galaxy.ts";
import { countFrames, setHidden } from "./helpers/frame-count.ts";

/**
 * Generates a graph of three levels, times its layout alone, and then has the program draw it in
 * place of the overview that the host would send. The time per frame is compared with a plain
 * canvas that draws as many glows and discs of the median radius, so the figures read from the
 * galaxy must be taken before that. At the end frames are counted while the page is hidden, in
 * sight and covered.
 */
const [count = 5000, seconds = 5] = process.argv.slice(2).map(Number);
/**
 * TOPICS is the index at which the topics end, not their number: 0 to 7 are roots, 8 to 71 the 64
 * topics, and the rest lies below those.
 */
const [ROOTS, TOPICS] = [8, 72];
const KINDS = ["concept", "claim", "method", "framework"];

/**
 * A root is its own parent. Node 10 belongs to root 2, and node 100 to topic 8 + 100 % 64 = 44.
 */
function parentOf(index: number): number {
  return index < TOPICS ? index % ROOTS : ROOTS + (index % (TOPICS - ROOTS));
}
/**
 * The parent's index modulo ROOTS leads to the root of the cluster: node 100 has parent 44, and 44
 * % 8 = 4 is also the parent of 44.
 */
const nodes = Array.from({ length: count }, (_, index) => ({
  nodeId: `n${index}`,
  name: `Node ${index}`,
  description: "",
  assetClass: index < TOPICS ? "nav" : "knowledge",
  kind: KINDS[index % 4],
  degree: index % 3,
  contactCount: index % 7,
  clusterId: `n${parentOf(index) % ROOTS}`,
  depth: Number(index >= ROOTS) + Number(index >= TOPICS),
}));
/**
 * Two edges per node, so 5000 nodes bring 10,000. The semantic one starts at a scattered place:
 * for node 200 at 6207 % 5000 = 1207.
 */
const edges = nodes.flatMap(({ nodeId }, index) => [
  {
    edgeId: `p${index}`,
    fromNodeId: `n${parentOf(index)}`,
    toNodeId: nodeId,
    family: "parent",
    relation: "contains",
  },
  {
    edgeId: `s${index}`,
    fromNodeId: `n${(index * 31 + 7) % count}`,
    toNodeId: nodeId,
    family: "semantic",
    relation: "supports",
  },
]);

const start = performance.now();
layoutGalaxy(
  nodes.map(({ nodeId, depth }, index) => ({
    id: nodeId,
    depth,
    orphan: false,
    parentId: `n${parentOf(index)}`,
    radius: [12, 9][depth] ?? 6.5,
  })),
);
console.log(
  `laying out ${count} nodes: ${(performance.now() - start).toFixed(0)} ms (below 500 wanted)`,
);

const vendor = await StandInVendor.start();
const program = new TestProgram(vendor);
const page = await program.start();
// The host never sends so large an overview; a user gets there by expanding clusters.
await page.route("**/api/graph/overview*", (route) =>
  route.fulfill({
    json: { nodes, edges, clusters: [], maxDepth: 2 },
    headers: { "access-control-allow-origin": "*" },
  }),
);
// The route was set after the first load, so the page has to ask again to get the generated graph.
await page.reload();
const canvas = page.locator("canvas[data-graph-zoom]");
await canvas.waitFor();
await page.mouse.move(900, 700);

/** The mean time from frame to frame, while `draw` is called in each. */
const frameTime = (draw = "") =>
  page.evaluate<number>(`new Promise((resolve) => {
    const start = performance.now();
    let frames = 0;
    requestAnimationFrame(function frame() {
      ${draw};
      const elapsed = performance.now() - start;
      if (++frames && elapsed < ${seconds * 1000}) requestAnimationFrame(frame);
      else resolve(elapsed / frames);
    });
  })`);

await page.mouse.down(); // While it is held, the galaxy draws every frame.
await page.mouse.move(910, 700);
await wait(2000);
/**
 * Taken between pressing and releasing the mouse, since the galaxy may stop drawing once it is
 * released.
 */
const ours = await frameTime();
await page.mouse.up();
const inSight = Number(await canvas.getAttribute("data-graph-on-screen"));
const radius = Number(await canvas.getAttribute("data-graph-median-r"));

// The page is told that it is hidden before its canvas is borrowed for the comparison, which thus
// has the same size in pixels.
await setHidden(page, true);
await page.evaluate(`{
  window.bare = document.querySelector("canvas").getContext("2d");
  window.glow = Object.assign(document.createElement("canvas"), { width: 128, height: 128 });
  const context = glow.getContext("2d");
  context.fillStyle = context.createRadialGradient(64, 64, 0, 64, 64, 64);
  context.fillStyle.addColorStop(0, "#44C8FF");
  context.fillStyle.addColorStop(1, "transparent");
  context.fillRect(0, 0, 128, 128);
}`);
/**
 * This text is placed inside the frame function above, whose counter `frames` shifts the glows by
 * a pixel per frame. A radius of 5 gives a glow 34 wide, drawn 17 to the left and above the
 * centre.
 */
const bare = await frameTime(`
  const { width, height } = bare.canvas;
  bare.clearRect(0, 0, width, height);
  bare.fillStyle = "#44C8FF";
  for (let index = 0; index < ${inSight}; index++) {
    const [x, y] = [(index * 37.3 + frames) % width, (index * 11.7) % height];
    bare.globalAlpha = 0.28;
    bare.drawImage(glow, x - ${3.4 * radius}, y - ${3.4 * radius}, ${6.8 * radius}, ${6.8 * radius});
    bare.globalAlpha = 0.95;
    bare.beginPath();
    bare.arc(x, y, ${radius}, 0, 2 * Math.PI);
    bare.fill();
  }`);
console.log(
  `a frame with ${inSight} nodes in sight: ${ours.toFixed(1)} ms, ${(ours / bare).toFixed(2)} times the bare canvas's ${bare.toFixed(1)} ms (1.25 wanted)`,
);

const measure = await countFrames(page, seconds);
await measure("hidden");
// Undoes the hiding from before the bare canvas, so that the next count is of a visible page.
await setHidden(page, false);
await measure("in sight");
await page.evaluate(`location.hash = "#/workspace?activity=true"`);
await measure("covered");

await program.remove();
await vendor.close();
