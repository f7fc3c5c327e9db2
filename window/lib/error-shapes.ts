// Errors come wrapped in one another and in JSON; these tests look through the layers.

const CONNECTION =
  /Failed to fetch|fetch failed|NetworkError|Network request failed|Load failed|ECONNREFUSED|ECONNRESET|EHOSTUNREACH|ENOTFOUND|ETIMEDOUT|ERR_CONNECTION|ERR_NETWORK|连接被拒绝|(连不上|无法连接).{0,12}服务/i;
const VALIDATION = /\bZodError\b/;
/** What is left of the parser's error once it has travelled as a message. */
const NOT_JSON = /is not valid JSON|Unexpected end of JSON input/;

type Layer = Record<string, unknown>;

/** Whether a test holds for a value or for anything found under its keys; each is tested once. */
function someLayer(
  value: unknown,
  keys: string[],
  test: (layer: string | Layer) => boolean,
  seen = new Set<unknown>(),
): boolean {
  if (seen.has(value)) return false;
  seen.add(value);
  if (typeof value === "string") return test(value);
  if (typeof value !== "object" || value === null) return false;
  const layer = value as Layer;
  return test(layer) || keys.some((key) => someLayer(layer[key], keys, test, seen));
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function areIssues(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.some(
      (issue: Layer | null) => typeof issue?.["code"] === "string" && Array.isArray(issue["path"]),
    )
  );
}

/** Whether something arrived in a form that the program doesn't know. */
export function isUnreadable(error: unknown): boolean {
  const seen = new Set<unknown>();
  const test = (layer: string | Layer): boolean => {
    if (typeof layer === "string")
      return (
        VALIDATION.test(layer) ||
        NOT_JSON.test(layer) ||
        someLayer(jsonOf(layer), ["message", "cause", "details"], test, seen)
      );
    const { name, message, issues, errors } = layer;
    return (
      VALIDATION.test(String(name)) ||
      [layer, issues, errors].some(areIssues) ||
      (name === "SyntaxError" && /json/i.test(String(message)))
    );
  };
  return someLayer(error, ["message", "cause", "details"], test, seen);
}

/** Whether no answer came from whatever was asked. */
export function isConnectionFailure(error: unknown): boolean {
  return someLayer(error, ["code", "message", "cause"], (layer) =>
    typeof layer === "string"
      ? CONNECTION.test(layer)
      : layer["status"] === 0 || layer["code"] === "network",
  );
}
