// A document from somebody else is built anew from an allow-list, so nothing unknown reaches the window.

const words = (list: string) => new Set(list.split(" "));

const ALLOWED_TAGS = words(
  "p br h1 h2 h3 h4 h5 h6 strong b em i u s sub sup ul ol li dl dt dd table thead tbody tfoot tr th td a img blockquote pre code span div hr",
);
/** What these hold is code or controls, not prose. */
const DROP_WITH_CONTENT = words(
  "script style iframe frame frameset object embed noscript template svg math link meta base form input button select textarea video audio source canvas",
);

const ID = /^[\w:.-]{1,100}$/;
const ANCHOR = /^#[\w:.-]*$/;
const LINK_SCHEMES = words("http: https: mailto:");
/** SVG is left out: it can hold scripts and links. */
const EMBEDDED_PICTURE = /^data:image\/(png|jpe?g|gif|webp|bmp);base64,[a-z\d+/=\s]+$/i;
const LONGEST_ALT = 500;

function tagVerdict(tag: string): "keep" | "drop" | "unwrap" {
  if (ALLOWED_TAGS.has(tag)) return "keep";
  return DROP_WITH_CONTENT.has(tag) ? "drop" : "unwrap";
}

function safeHref(raw: string): string | null {
  const address = raw.trim();
  if (ANCHOR.test(address)) return address;
  const url = URL.parse(address);
  return url && LINK_SCHEMES.has(url.protocol) ? url.href : null;
}

function safeImageSrc(raw: string): string | null {
  return EMBEDDED_PICTURE.test(raw.trim()) ? raw.trim() : null;
}

/** The value that an attribute keeps; null removes it. */
function attrValue(tag: string, name: string, value: string): string | null {
  if (name === "id") return ID.test(value) ? value : null;
  if (tag === "a" && name === "href") return safeHref(value);
  if (tag === "img" && name === "src") return safeImageSrc(value);
  if (tag === "img" && name === "alt") return value.slice(0, LONGEST_ALT);
  const isSpan = (tag === "td" || tag === "th") && (name === "colspan" || name === "rowspan");
  return isSpan && /^\d{1,3}$/.test(value) ? value : null;
}

function copyChildren(from: Element, to: Element): void {
  for (const node of from.childNodes) {
    if (node instanceof Text) to.append(node.data);
    if (!(node instanceof Element)) continue;
    // A form's fields may hide its own `localName`.
    const tag = node instanceof HTMLFormElement ? "form" : node.localName.toLowerCase();
    const verdict = tagVerdict(tag);
    if (verdict === "unwrap") copyChildren(node, to);
    if (verdict !== "keep") continue;

    const copy = document.createElement(tag);
    for (const { name, value } of node.attributes) {
      const kept = attrValue(tag, name, value);
      if (kept !== null) copy.setAttribute(name, kept);
    }
    if (tag === "img" && !copy.hasAttribute("src")) continue;
    copyChildren(node, copy);
    to.append(copy);
  }
}

/** The cleaned document as elements. They are never written as text and parsed again, which could change them. */
export function sanitizeDocxHtml(html: string): HTMLElement {
  // A document that was only parsed runs no scripts and fetches nothing.
  const parsed = new DOMParser().parseFromString(`<body>${html}`, "text/html");
  const article = document.createElement("article");
  // A picture named "body" would hide `parsed.body`.
  copyChildren(Reflect.get(Document.prototype, "body", parsed), article);
  return article;
}
