/*
 * Renders the samples of controls that show, warn or ask. Displays lays out dots, chips, icons and
 * empty states from fixed lists, and Errors feeds fixed failures to the error views together with
 * a retry that fails again. Questions opens dialogs and passes what their promises resolve to on
 * to `say`, which shows it as a toast. Sorting is the one component with state, the order of its
 * list. The imported `confirm` and `prompt` hide the browser's functions of the same names and
 * answer through promises.
 */
import { GripVertical, Inbox, Info, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { ApiError } from "#window/lib";
import {
  AgentIcon,
  Alert,
  Button,
  Chip,
  confirm,
  EmptyState,
  ErrorState,
  FileTypeIcon,
  KindDot,
  LabelChip,
  Mascot,
  ModelBrandIcon,
  MonoTag,
  openDialog,
  prompt,
  Skeleton,
  SortableList,
  Spinner,
  toast,
  type Dimension,
  type FileFamily,
} from "#window/ui";
import { Row, Section } from "./section.tsx";

/**
 * Types do not exist at run time, so the values of Dimension are listed by hand, as are the file
 * families below. A value missing from the list is missing from the page.
 */
const dims: Dimension[] = [0, 1, 2, 3];
/**
 * Each entry is the key, the name and the family of an icon, drawn once at the default size and
 * once at "sm".
 */
const families: FileFamily[] = [
  "doc",
  "text",
  "pdf",
  "table",
  "code",
  "web",
  "archive",
  "slides",
  "image",
  "audio",
  "video",
  "conversation",
  "file",
];
/**
 * Split at single spaces into the keys and brands of the icons. A double space would add an empty
 * brand, and a repeated name would give two icons the same key.
 */
const brands =
  "anthropic openai deepseek google dashscope xai moonshotai zai-coding-cn zai minimax kestrilon other";

/**
 * The chips take their kind from the parity of the dimension: 0 and 2 are "knowledge", 1 and 3 are
 * "cognition". The entity dots are keyed by index because the first entity kind is undefined,
 * which cannot serve as a key.
 */
export function Displays() {
  return (
    <>
      <Section title="Kinds and chips">
        <Row>
          {dims.map((dim) => (
            <KindDot key={dim} kind="knowledge" dim={dim} size={10} />
          ))}
          {(["self", "other", "unassigned"] as const).map((state) => (
            <KindDot key={state} kind="cognition" opinionState={state} size={12} />
          ))}
          {([undefined, "person", "org", "project", "concept"] as const).map(
            (entityKind, index) => (
              <KindDot key={index} kind="entity" entityKind={entityKind} size={10} />
            ),
          )}
          <KindDot kind="memory" size={8} />
          <KindDot kind="source" size={10} />
        </Row>
        <Row>
          {dims.map((dim) => (
            <Chip
              key={dim}
              kind={dim % 2 ? "cognition" : "knowledge"}
              dim={dim}
              label="Migration"
            />
          ))}
          <Chip kind="knowledge" label="passive" passive />
          <Chip kind="source" label="3 SOURCES" />
          <Chip kind="source" label="3 SOURCES" open />
        </Row>
        <Row>
          <LabelChip
            label="A label that is much too long for the place that it has here"
            hint="Hint"
          />
          <LabelChip label="Working folder" trailing="~/notes" onClick={() => toast("Pressed")} />
          <MonoTag className="text-dim-2">CONCEPT</MonoTag>
        </Row>
      </Section>
      <Section title="Files, agents, vendors">
        <Row>
          {families.map((family) => (
            <FileTypeIcon key={family} name={family} family={family} />
          ))}
        </Row>
        <Row>
          {families.map((family) => (
            <FileTypeIcon key={family} name={family} family={family} size="sm" />
          ))}
        </Row>
        <Row>
          {["claude", "codex", "kestrilon"].map((provider) => (
            <AgentIcon key={provider} provider={provider} size={24} />
          ))}
          {brands.split(" ").map((brand) => (
            <ModelBrandIcon key={brand} brand={brand} />
          ))}
        </Row>
      </Section>
      <Section title="Waiting, nothing there">
        <Row>
          <Spinner />
          <Spinner size={20} />
          <Skeleton className="h-3 w-40" />
          <Skeleton className="h-3 w-24" />
          <Mascot />
        </Row>
        <div className="flex">
          <EmptyState
            className="flex-1"
            title="No records yet"
            description="Drop a file anywhere in the window to begin."
            action={
              <Button variant="pill" size="pill">
                Choose files
              </Button>
            }
          />
          <EmptyState className="flex-1" icon={<Inbox />} title="Nothing to review" />
        </div>
      </Section>
    </>
  );
}

/**
 * Stands for a request that got no answer: 0 is no HTTP status, and the wrapped error carries the
 * kind of message a browser gives when fetch fails. It is built once, so the same object is passed
 * on every render.
 */
const refused = new ApiError({ status: 0, code: "network", details: new Error("Failed to fetch") });

/**
 * Never resolves: it rejects after 1.5 seconds, which leaves time to see the waiting look before
 * the failure returns. The timer calls `fail` without an argument, so the reason is undefined, and
 * the caller has to handle the rejection.
 */
const retry = () => new Promise((_, fail) => setTimeout(fail, 1500));

/**
 * The two error views show that `error` may be plain text or an ApiError. Both share `retry`, but
 * each press makes a promise and a timer of its own.
 */
export function Errors() {
  return (
    <Section title="Errors and notes">
      <Alert>The memory has changed since this answer.</Alert>
      <Alert variant="info">
        <Info />
        The memory has changed since this answer.
      </Alert>
      <Alert variant="danger">
        <TriangleAlert />
        The folder of this chat is gone.
      </Alert>
      <ErrorState variant="inline" error="429 Too many requests" onRetry={retry} />
      <ErrorState className="pt-6" error={refused} onRetry={retry} />
    </Section>
  );
}

/**
 * Written as JSON, an answer keeps its type in view: the text "chosen" appears with its quotes,
 * while true and null appear without.
 */
const say = (answer: unknown) => toast(JSON.stringify(answer));

/**
 * The first three buttons each start a question and return at once. `void` marks the promise as
 * deliberately not awaited, and `say` runs once it resolves. Nothing is deleted or renamed here,
 * as the answer is only shown.
 */
export function Questions() {
  return (
    <Section title="Questions and notices">
      <Row>
        <Button
          variant="pill-danger"
          size="pill"
          onClick={() =>
            void confirm({
              title: "Delete “Field notes, autumn”?",
              description: "The record and everything that only it supports will be gone for good.",
            }).then(say)
          }
        >
          confirm
        </Button>
        <Button
          variant="pill"
          size="pill"
          onClick={() =>
            void prompt({ title: "Rename this chat", initialValue: "Migration data" }).then(say)
          }
        >
          prompt
        </Button>
        <Button
          variant="pill"
          size="pill"
          onClick={() =>
            void openDialog<string>({
              title: "A body of its own",
              // A body drawn by the caller gets `close` and ends the dialog with it. The argument
              // is the answer, of the type named in openDialog<string>, so a press on Choose
              // should bring up "chosen" in quotes.
              render: (close) => (
                <Button className="mt-4" variant="pill" size="pill" onClick={() => close("chosen")}>
                  Choose
                </Button>
              ),
            }).then(say)
          }
        >
          openDialog
        </Button>
        <Button variant="pill" size="pill" onClick={() => toast("Copied", "success")}>
          success
        </Button>
        <Button variant="pill" size="pill" onClick={() => toast("Could not copy.", "error")}>
          error
        </Button>
        <Button
          variant="pill"
          size="pill"
          onClick={() =>
            toast("12 records were read.", "info", 8000, "Reading is done", {
              label: "Show",
              // The action raises a second toast from within the first, so a press on Show can be
              // seen to have worked.
              onClick: () => toast("Shown"),
            })
          }
        >
          title and action
        </Button>
      </Row>
    </Section>
  );
}

/**
 * The list does not own its order: SortableList reports a new one through `onReorder`, `setItems`
 * stores it, and the next render passes it back as `items`.
 */
export function Sorting() {
  // The texts are their own keys through `keyOf`, so they have to be unique. "default folder" is
  // also compared word for word in `canDrag`: if it is renamed here alone, it can be dragged like
  // the rest.
  const [items, setItems] = useState(["observatory", "field-notes", "thesis", "default folder"]);
  return (
    <Section title="Sortable list">
      <SortableList
        className="w-70"
        items={items}
        keyOf={(item) => item}
        canDrag={(item) => item !== "default folder"}
        onReorder={setItems}
      >
        {(item, isDragged) => (
          <div
            className={`flex items-center gap-2 py-2 text-paper ${isDragged ? "opacity-40" : ""}`}
          >
            <GripVertical size={12} className="text-hint" aria-hidden />
            {item}
          </div>
        )}
      </SortableList>
    </Section>
  );
}
