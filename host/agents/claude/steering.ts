import type { SDKMessage } from "@anthropic-ai/claude-agent-sdk";
import type { Content } from "./process.ts";

export interface Steer {
  content: Content;
  /** Called when the model has got the message. */
  onReceived(): void;
}

/** A model reads neighbouring blocks as one text, so each message ends its line. */
const blocksOf = (content: Content): Exclude<Content, string> =>
  typeof content === "string" ? [{ type: "text", text: `${content}\n` }] : content;

const joined = (contents: Content[]): Content =>
  contents.length === 1 ? contents[0]! : contents.flatMap(blocksOf);

/**
 * What the user adds to a running turn. Claude Code takes new input only when a tool starts or a turn
 * has ended, so messages are held until then; they count as received when the model's next reply begins.
 */
export class Steering {
  readonly #send: (content: Content) => void;
  readonly #held: Steer[] = [];
  readonly #inFlight: Steer[] = [];
  #isToolStarting = false;
  #isStreaming = false;

  constructor(send: (content: Content) => void) {
    this.#send = send;
  }

  /** Whether Claude Code holds messages that the model has not got yet. */
  get isInFlight(): boolean {
    return this.#inFlight.length > 0;
  }

  add(steer: Steer): void {
    this.#held.push(steer);
    if (this.#isToolStarting) this.deliver();
  }

  /** Sends the held messages, as one: each for itself could start a turn. Returns whether there were any. */
  deliver(): boolean {
    const steers = this.#held.splice(0);
    if (steers.length === 0) return false;
    this.#send(joined(steers.map(({ content }) => content)));
    this.#inFlight.push(...steers);
    return true;
  }

  follow(message: SDKMessage): void {
    if (message.type === "assistant" && !message.parent_tool_use_id) {
      this.#isToolStarting = false;
      // A block of a streamed reply tells nothing: the reply may have begun before the messages were sent.
      if (!this.#isStreaming && !message.error) this.#settle();
    }
    if (message.type !== "stream_event" || message.parent_tool_use_id) return;
    const { event } = message;
    if (event.type === "message_start") {
      this.#isStreaming = true;
      this.#settle();
    } else if (event.type === "content_block_start" && event.content_block.type === "tool_use") {
      this.#isToolStarting = true;
      this.deliver();
    } else if (event.type === "content_block_stop") this.#isToolStarting = false;
    else if (event.type === "message_stop") this.#isStreaming = false;
  }

  #settle(): void {
    for (const steer of this.#inFlight.splice(0)) steer.onReceived();
  }
}
