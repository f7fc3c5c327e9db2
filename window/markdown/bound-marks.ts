/** Marks of emphasis and links that are read in one paragraph, list item or table cell. */
const MOST_MARKS = 1000;

interface Effects {
  enter: (type: "data") => void;
  consume: (code: number) => void;
  exit: (type: "data") => void;
}
type State = (code: number | null) => State | undefined;

/** The parser makes one context for each text that can hold marks. */
const marksIn = new WeakMap<object, number>();

/** Tried before all other constructs that begin with a mark: after too many, the rest of the line is plain text. */
const rest = {
  name: "restOfLine",
  tokenize(this: object, effects: Effects, ok: State, nok: State): State {
    const take: State = (code) => {
      // Line breaks are negative.
      if (code === null || code < 0) {
        effects.exit("data");
        return ok(code);
      }
      effects.consume(code);
      return take;
    };
    return (code) => {
      const marks = (marksIn.get(this) ?? 0) + 1;
      marksIn.set(this, marks);
      if (marks <= MOST_MARKS) return nok(code);
      effects.enter("data");
      return take(code);
    };
  },
};

/**
 * For the parser, which compares each mark with all before it: a few kilobytes of marks that nobody closes
 * would hold the window for many seconds.
 */
export const boundedMarks = {
  text: Object.fromEntries(Array.from("*_~[]!", (mark) => [mark.charCodeAt(0), rest])),
};
