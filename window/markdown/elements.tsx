import {
  createContext,
  createElement,
  useContext,
  useId,
  type ComponentProps,
  type JSX,
} from "react";
import type { Components, ExtraProps } from "streamdown/core";
import { CodeBlock } from "./code-block.tsx";
import { EV_HREF, TurnCitationsContext } from "./turn-citations.ts";

type Tag = keyof JSX.IntrinsicElements;

/** An element that differs from the browser's by its classes alone. */
const styled = (tag: Tag, className: string) =>
  function Styled(props: ExtraProps & Record<string, unknown>) {
    return createElement(tag, { ...props, node: undefined, className });
  };
const styledAll = (looks: Partial<Record<Tag, string>>): Components =>
  Object.fromEntries(Object.entries(looks).map(([tag, look]) => [tag, styled(tag as Tag, look)]));

const isWebAddress = (address: string | undefined) => /^https?:\/\//i.test(address ?? "");

/** Opens in the user's browser; the window itself never leaves its page. */
function WebLink({ href, children }: ComponentProps<"a">) {
  if (!isWebAddress(href)) return children;
  return (
    <a
      href={href}
      className="focus-ring rounded-[3px] wrap-anywhere text-accent underline decoration-accent/40 underline-offset-3 hover:decoration-accent"
      onClick={(event) => {
        event.preventDefault();
        void window.kestrilon.openExternal(href!);
      }}
      onAuxClick={(event) => event.preventDefault()}
    >
      {children}
    </a>
  );
}

function Link({ href, children }: ComponentProps<"a"> & ExtraProps) {
  const citations = useContext(TurnCitationsContext);
  if (!href?.startsWith(EV_HREF)) return <WebLink href={href}>{children}</WebLink>;
  return citations && <citations.Mark id={decoded(href.slice(EV_HREF.length))} />;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** A picture is never loaded: its address could tell somebody what was read. */
function Picture({ src, alt }: ComponentProps<"img"> & ExtraProps) {
  const address = typeof src === "string" ? src : undefined;
  return <WebLink href={address}>{alt || (isWebAddress(address) ? address : null)}</WebLink>;
}

function boxed(className: string) {
  const Table = styled("table", "w-full border-collapse text-[0.95em]");
  return function BoxedTable(props: ComponentProps<"table"> & ExtraProps) {
    return (
      <div className={`overflow-x-auto ${className}`}>
        <Table {...props} />
      </div>
    );
  };
}

/** The id of the task around a check box: its text is the name of the box. */
const TaskContext = createContext<string | undefined>(undefined);

function listItem(className: string) {
  const Item = styled("li", className);
  return function ListItem(props: ComponentProps<"li"> & ExtraProps) {
    const id = useId();
    if (!props.className?.includes("task-list-item")) return <Item {...props} />;
    return (
      <TaskContext value={id}>
        <Item {...props} id={id} />
      </TaskContext>
    );
  };
}

function TaskBox({ type, checked, disabled }: ComponentProps<"input"> & ExtraProps) {
  const box = { type, checked, disabled, className: "mr-1.5 align-[-1px]" };
  return <input {...box} aria-labelledby={useContext(TaskContext)} />;
}

const common: Components = {
  a: Link,
  img: Picture,
  pre: CodeBlock,
  ...styledAll({
    code: "rounded-[4px] bg-ink/8 px-[0.35em] py-[0.12em] font-mono text-[0.88em] wrap-anywhere",
    strong: "font-semibold text-ink",
    em: "italic",
    // A wide table scrolls before its Chinese words stand one character to a line.
    th: "min-w-[4.5em] border border-stone bg-surface px-2.5 py-1.5 text-left font-semibold",
    td: "min-w-[4.5em] border border-stone px-2.5 py-1.5 align-top",
    sup: "text-[0.75em]",
    sub: "text-[0.75em]",
  }),
  input: TaskBox,
};

/** For every text but an answer. */
export const COMPONENTS: Components = {
  ...common,
  ...styledAll({
    p: "my-[0.4em] leading-[1.6]",
    h1: "mt-[0.6em] mb-[0.3em] text-[1.4em] font-semibold",
    h2: "mt-[0.6em] mb-[0.3em] text-[1.25em] font-semibold",
    h3: "mt-[0.5em] mb-[0.3em] text-[1.1em] font-semibold",
    h4: "mt-[0.5em] mb-[0.3em] font-semibold",
    ul: "my-[0.4em] list-disc ps-[1.4em]",
    ol: "my-[0.4em] list-decimal ps-[1.4em]",
    blockquote: "my-[0.5em] border-s-3 border-stone-strong ps-[0.9em] text-hint",
    hr: "my-[0.8em] border-t border-stone",
  }),
  li: listItem("my-[0.15em] leading-[1.55]"),
  table: boxed("my-[0.5em]"),
};

/** For the answer of a turn. */
export const REPLY_COMPONENTS: Components = {
  ...common,
  ...styledAll({
    p: "text-pretty",
    h1: "mt-5 text-[1.3em] leading-[1.5] font-semibold text-ink",
    h2: "mt-5 text-[1.18em] leading-[1.5] font-semibold text-ink",
    h3: "mt-4 text-[1.06em] leading-[1.5] font-semibold text-ink",
    h4: "mt-4 leading-[1.5] font-semibold text-ink",
    ul: "list-disc ps-[1.4em] marker:text-hint",
    ol: "list-decimal ps-[1.4em] marker:text-hint",
    blockquote: "border-s-3 border-stone-strong ps-[0.9em] text-hint",
    hr: "border-t border-stone",
  }),
  li: listItem("my-1"),
  table: boxed(""),
};
