import type { TranscriptItem } from "#harness";
import { Store } from "#window/lib";

/** Within this many pixels of the end, the view counts as being there. */
const AT_END = 32;

/**
 * Where the user reads in a chat. It stays with the newest words until the user scrolls up or opens
 * something; coming back to the end, or sending something, takes it there again.
 */
export class ReadingPlace {
  /** The end is out of sight. */
  readonly isAway = new Store(false);
  #view: HTMLElement | null = null;
  #isFollowing = true;
  #lastTop = 0;
  #news = "";
  #endsInCard = false;
  #lastSent: string | undefined;
  #heldFromEnd: number | null = null;

  /** `end` is the room below the last words: it changes with the composer, the view with the window. */
  attach(view: HTMLElement, end: HTMLElement): () => void {
    this.#view = view;
    const observer = new ResizeObserver(() => this.#keepUp());
    observer.observe(view);
    observer.observe(end);
    // A card grows without any news in the chat: by its records' states, or by a question about a word.
    let lastGroupHeight: number | undefined;
    const content = new ResizeObserver(() => {
      const height = end.previousElementSibling?.clientHeight;
      if (this.#endsInCard && height !== lastGroupHeight) this.#keepUp();
      else this.#tellIfAway();
      lastGroupHeight = height;
    });
    content.observe(end.parentElement!);
    return () => {
      observer.disconnect();
      content.disconnect();
    };
  }

  /** After every render: follows what was added at the end. A step that finished further up doesn't count. */
  drawn(last: TranscriptItem | undefined, thinking: boolean): void {
    this.#restore();
    this.#endsInCard = last?.kind === "ingest";
    const length = last && "text" in last ? last.text.length : 0;
    const thought = last?.kind === "assistant" ? last.reasoning?.length : 0;
    const news = `${last?.id} ${length} ${thought} ${thinking}`;
    if (news === this.#news) return;
    this.#news = news;
    if (last?.kind === "user" && last.id !== this.#lastSent) {
      this.#lastSent = last.id;
      this.#isFollowing = true;
    }
    this.#keepUp();
  }

  scrolled = (): void => {
    const top = this.#view!.scrollTop;
    const left = this.#left;
    // Content that became shorter moves the view up as well, but leaves it at the very end.
    if (left <= 1) this.#isFollowing = true;
    else if (top < this.#lastTop) this.#isFollowing = false;
    else if (left <= AT_END) this.#isFollowing = true;
    this.#lastTop = top;
    this.isAway.set(left > AT_END);
  };

  /** After every press: who has opened something reads that, and not what comes below it. */
  pressed = (): void => {
    // What the press changes is drawn by then.
    queueMicrotask(() => (this.#isFollowing = this.#left <= AT_END));
  };

  jumpToEnd = (): void => {
    this.#isFollowing = true;
    this.#keepUp();
  };

  /** Before older turns are drawn above: what the user reads stays where it is. */
  hold(): void {
    this.#heldFromEnd = this.#view!.scrollHeight - this.#view!.scrollTop;
  }

  #restore(): void {
    if (this.#heldFromEnd === null) return;
    this.#view!.scrollTop = this.#view!.scrollHeight - this.#heldFromEnd;
    this.#heldFromEnd = null;
  }

  get #left(): number {
    const { scrollHeight, clientHeight, scrollTop } = this.#view!;
    return scrollHeight - clientHeight - scrollTop;
  }

  #keepUp(): void {
    if (this.#isFollowing) this.#view!.scrollTop = this.#view!.scrollHeight;
    this.#tellIfAway();
  }

  #tellIfAway(): void {
    this.isAway.set(this.#left > AT_END);
  }
}
