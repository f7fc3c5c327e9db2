// Plain JavaScript: the start script reads it too, on whatever Node the machine has.

/** @param {string} text */
function parseVersion(text) {
  const match = /^v?(\d+)\.(\d+)\.(\d+)(?:-([a-z]+)\.(\d+))?/i.exec(text.trim());
  return (
    match && {
      numbers: match.slice(1, 4).map(Number),
      tag: match[4]?.toLowerCase(),
      step: Number(match[5]),
    }
  );
}

/**
 * -1 when `a` is older, 1 when it is newer. Versions that can't be read, and pre-releases of
 * different tags, have no order: 0.
 * @param {string} a
 * @param {string} b
 * @returns {number}
 */
export function compareVersions(a, b) {
  const [first, second] = [parseVersion(a), parseVersion(b)];
  if (!first || !second) return 0;
  const difference = first.numbers
    .map((number, at) => number - (second.numbers[at] ?? 0))
    .find(Boolean);
  if (difference) return Math.sign(difference);
  if (first.tag && second.tag)
    return first.tag === second.tag ? Math.sign(first.step - second.step) : 0;
  return Number(!first.tag) - Number(!second.tag);
}
