import { routes, type ExportScope } from "#api";
import { apiResponse, getLocale, i18n, saveFile } from "#window/lib";
import type { RenderJob } from "./render-worker.ts";
import type { ExportFormat, ExportWords } from "./render.ts";

async function collect(scopes: ReadonlySet<ExportScope>): Promise<ArrayBuffer> {
  const query = { scopes: [...scopes].join(",") };
  return (await apiResponse(routes.export.read, { query })).arrayBuffer();
}

/** Parsing and writing a whole library's text would freeze the window. */
function renderAside(job: RenderJob): Promise<Blob> {
  const worker = new Worker(new URL("./render-worker.ts", import.meta.url), { type: "module" });
  return new Promise<Blob>((resolve, reject) => {
    worker.addEventListener("message", ({ data }: MessageEvent<Blob>) => resolve(data));
    worker.addEventListener("error", ({ message }) => reject(new Error(message)));
    worker.postMessage(job, [job.answer]);
  }).finally(() => worker.terminate());
}

function suggestedName(format: ExportFormat): string {
  const now = new Date();
  const day = now.getFullYear() * 10_000 + (now.getMonth() + 1) * 100 + now.getDate();
  return `kestrilon-export-${day}.${format === "json" ? "json" : "md"}`;
}

/** Writes the chosen parts of the memory where the user says; null when the user cancels. */
export async function exportMemory(
  scopes: ReadonlySet<ExportScope>,
  format: ExportFormat,
): Promise<string | null> {
  const words = i18n.getResource(getLocale(), "settings", "exportData") as ExportWords;
  const content = await renderAside({ answer: await collect(scopes), format, words });
  return saveFile(suggestedName(format), content);
}
