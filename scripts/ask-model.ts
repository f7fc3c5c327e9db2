// Sends one structured request to a vendor, to see whether a key and a model work:
//
//   MODEL_KEY=… npm run ask-model -- deepseek/deepseek-flash
//   MODEL_KEY=… npm run ask-model -- some-model http://127.0.0.1:11434/v1
//
// Without MODEL_KEY a vendor's own variable, such as DEEPSEEK_API_KEY, gives the key.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import { createPipelineEngine, MemoryCredentialStore, ModelRuntime, PrefsStore } from "#models";

const [name, baseUrl] = process.argv.slice(2);
if (!name) throw new Error("Name a model as <vendor>/<model>, or a model and its server's address");

const endpointId = "custom-trial1";
const ref = baseUrl ? `${endpointId}/${name}` : name;
const folder = mkdtempSync(join(tmpdir(), "ask-model-"));
try {
  const runtime = new ModelRuntime(
    new MemoryCredentialStore(),
    new PrefsStore(join(folder, "prefs.json")),
  );
  if (baseUrl) {
    const models = [{ id: name, name, contextWindow: 128_000, maxTokens: 8192, reasoning: false }];
    await runtime.setPrefs({ endpoints: [{ id: endpointId, name: baseUrl, baseUrl, models }] });
  }
  const key = process.env.MODEL_KEY;
  if (key) await runtime.setCredential(ref.split("/", 1)[0]!, key);

  const model = await runtime.resolveModel(ref);
  const engine = createPipelineEngine({ models: runtime.models, model });
  const answer = await engine.generateObject({
    system: "从用户的话里抽取人名和地点。",
    messages: [{ role: "user", content: "昨天我和林小雨在杭州喝了龙井。" }],
    schema: z.object({ people: z.array(z.string()), places: z.array(z.string()) }),
  });
  console.log(answer);
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
} finally {
  rmSync(folder, { recursive: true });
}
