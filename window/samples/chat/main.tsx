// A made-up chat in the real screens: `npm run controls`, then /chat.html. Not part of the program.
// ?theme=light|dark &locale=zh|en &items=5000 &say=1 &ask=1 &new=1
import { QueryClientProvider } from "@tanstack/react-query";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import type { Bridge } from "#api";
import { EMPTY_AGENT_RUN } from "#window/chats";
import { Composer } from "#window/features/composer";
import { AgentChatPage, type ChatLinks } from "#window/features/conversation";
import { loadLocale, queryClient, setServerInfo } from "#window/lib";
import { ConfirmHost, Toaster, TooltipProvider } from "#window/ui";
import { SampleHarness } from "./sample-harness.ts";
import {
  heavyTurn,
  longTranscript,
  pendingApproval,
  sampleAnswer,
  sampleTranscript,
} from "./sample-transcript.ts";
import "../../app/styles.css";

const options = new URLSearchParams(location.search);
document.documentElement.dataset["theme"] = options.get("theme") ?? "dark";
// Anything but en loads zh. The await holds back the rest of the module, so nothing is rendered
// before the texts are there.
await loadLocale(options.get("locale") === "en" ? "en" : "zh");
// Has only the members listed here; the cast hides that from the type check, so a screen that
// comes to call another one needs it added.
window.kestrilon = {
  platform: "linux",
  openExternal: (url: string) => Promise.resolve(void open(url)),
  getDesktopState: () => Promise.resolve({ identity: { name: "Mei Lin", avatar: null } }),
} as unknown as Bridge;
setServerInfo({ origin: location.origin, token: "", home: "/home/mei" });

/**
 * Without the option this is Number(null), which is 0, and the short transcript is shown. Text
 * that isn't a number gives NaN, with the same effect.
 */
const count = Number(options.get("items"));
/**
 * Must be made before the render below, because the constructor replaces the harness.subscribe
 * that the chat relies on. The waiting approval goes last, after the whole transcript.
 */
const chat = new SampleHarness([
  ...(count ? longTranscript(count) : sampleTranscript),
  ...(options.has("ask") ? [pendingApproval] : []),
]);

const nowhere = async () => {};
const links: ChatLinks = {
  onOpenFile: () => {},
  onOpenSource: () => {},
  onOpenNode: () => {},
  onOpenMemory: () => {},
  onSaveAttachment: nowhere,
  onSaveOutputs: nowhere,
};

/**
 * The page reports the state of the run through setRun, and the composer shows it. What the
 * composer does goes to chat, which sends it out as events, so the two never call each other.
 */
function SamplePage() {
  const [run, setRun] = useState(EMPTY_AGENT_RUN);
  const [files, setFiles] = useState<File[]>([]);
  return (
    <div className="relative h-full">
      <AgentChatPage
        sessionId={options.has("new") ? "new" : "sample"}
        onRunStateChange={setRun}
        onDeleted={() => {}}
        links={links}
      />
      <Composer
        running={run.running}
        pending={run.pendingSteers}
        queued={run.queued}
        approvals={run.approvals}
        tray={{ items: files, mode: "reference" }}
        onFiles={setFiles}
        onSubmit={(text) => {
          // The time since the page loaded tells submissions apart: one at 1234.5 makes the items
          // 1234.5 and 1234.5-answer.
          const id = String(performance.now());
          chat.item({ kind: "user", id, runId: "run", ts: 1, text, attachments: [] });
          void chat.say(`${id}-answer`, sampleAnswer, 50);
        }}
        onAbort={() => chat.run({ status: "interrupted" })}
        onQueue={() => {}}
        onQueueEdit={() => {}}
        onQueueRemove={() => {}}
        onQueueSteer={() => {}}
        onDecide={async (_, decision) => {
          // Spreading the pending item keeps its id, p2, so the decision is told as an update of
          // that item and not as a new one.
          chat.item({ ...pendingApproval, status: "decided", decision });
          return true;
        }}
      >
        <p className="px-4 pt-3 text-[12px] text-hint">
          {files.map(({ name }) => name).join(", ")}
        </p>
      </Composer>
    </div>
  );
}

// For scripts that measure.
Object.assign(window, { chat, heavyTurn, sampleAnswer });
// An event sent before anyone has subscribed isn't lost: the harness keeps it in its store, from
// which the first snapshot is taken.
if (options.has("ask")) setTimeout(() => chat.run({ status: "running" }));
if (options.has("say")) setTimeout(() => void chat.say("say", sampleAnswer, 50), 300);

createRoot(document.getElementById("root")!).render(
  <QueryClientProvider client={queryClient}>
    <TooltipProvider>
      <SamplePage />
      <ConfirmHost />
      <Toaster />
    </TooltipProvider>
  </QueryClientProvider>,
);
