import { KestrilonProvider } from "#agents/own";
import { ingestRoutes } from "#api";
import { setEngineResolver } from "#engine";
import { onMemoryChanged } from "#memory";
import { openLocalMemoryContext } from "#server";
import { createHarnessFetchHandler } from "#sessions";
import { recordMemoryAnswer, setSessionResolver } from "#tools";
import { HarnessClient } from "#window/lib";
import { engineOn, runtimeOn } from "./models.ts";
import { useEngine } from "./scripted-engine.ts";
import { serveLibrary } from "./served-library.ts";
import { openSessions } from "./session-harness.ts";
import type { StandInVendor } from "./stand-in-vendor.ts";

/** A served library with the program's own agent; the vendor is the model of both. */
export async function openChattingLibrary(vendor: StandInVendor) {
  let handle: ReturnType<typeof createHarnessFetchHandler>;
  const library = await serveLibrary({
    mounts: [{ prefix: "/harness/", handler: (request) => handle(request) }],
  });
  const { origin, token } = library.server;
  useEngine(engineOn(vendor, { baseDelayMs: 0 }));

  const memory = openLocalMemoryContext();
  const models = runtimeOn(vendor, { folder: library.folder });
  const agent = new KestrilonProvider({ runtime: models, memory });
  const chats = await openSessions({ providers: [agent] }, library.folder);
  const { manager, attachments } = chats;
  handle = createHarnessFetchHandler({ manager, attachments, models, token });
  setSessionResolver(manager.resolveMemoryToken);
  const stopListening = onMemoryChanged(manager.onMemoryChanged);
  const answers: Promise<void>[] = [];
  manager.setMemoryAnswerObserver((notice) => {
    answers.push(recordMemoryAnswer(memory, notice));
  });

  return {
    library,
    chats,
    memory,
    /** As the window has it. */
    client: new HarnessClient({ baseUrl: `${origin}/harness`, token }),
    /** Settles when the library has taken note of every answer so far. */
    answersRecorded: () => Promise.all(answers),
    async upload(name: string, text: string) {
      const body = new FormData();
      body.append("files", new File([text], name));
      const { uploadId } = (await library.ask(ingestRoutes.upload, { body })).body;
      const job = await library.ask(ingestRoutes.commit, { params: { uploadId } });
      return library.jobEnd(job.body);
    },
    async [Symbol.asyncDispose]() {
      stopListening();
      await chats.close();
      setSessionResolver(null);
      setEngineResolver(null);
      await library[Symbol.asyncDispose]();
    },
  };
}
