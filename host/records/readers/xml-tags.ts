/** A tag of an XML part, without its namespace's prefix. An empty element counts as opening and closing. */
export type XmlTag = {
  name: string;
  isOpening: boolean;
  isClosing: boolean;
  /** Everything behind the name, as written. */
  attributes: string;
  start: number;
  end: number;
};

/** The tags in order. */
export function* xmlTags(xml: string): Generator<XmlTag> {
  for (let start = xml.indexOf("<"); start >= 0; start = xml.indexOf("<", start)) {
    const close = xml.indexOf(">", start);
    if (close < 0) return;
    const isEnd = xml[start + 1] === "/";
    const isEmpty = xml[close - 1] === "/";
    const inner = xml.slice(start + (isEnd ? 2 : 1), isEmpty ? close - 1 : close);
    const nameEnd = inner.search(/\s/);
    const name = nameEnd < 0 ? inner : inner.slice(0, nameEnd);
    yield {
      name: name.slice(name.indexOf(":") + 1),
      isOpening: !isEnd,
      isClosing: isEnd || isEmpty,
      attributes: nameEnd < 0 ? "" : inner.slice(nameEnd),
      start,
      end: close + 1,
    };
    start = close;
  }
}

const patterns = new Map<string, RegExp>();

/** The value of an attribute as written, its references not decoded. */
export function xmlAttribute(tag: XmlTag, name: string): string | undefined {
  let pattern = patterns.get(name);
  if (!pattern) patterns.set(name, (pattern = new RegExp(`\\s${name}="([^"]*)"`)));
  return pattern.exec(tag.attributes)?.[1];
}
