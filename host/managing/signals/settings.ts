// What the library keeps about a view that may have become the user's own, each under the view's node.

const PREFIX = "cognition-signal:";
/** Followed by the node and the signal. */
export const SIGNAL_ITEM_PREFIX = `${PREFIX}item:`;
export const SIGNAL_PROMOTION_PREFIX = `${PREFIX}promotion:`;
/** The view was taken for the user's by mistake: nothing is inferred from it again. */
export const SIGNAL_BLOCK_PREFIX = `${PREFIX}block:`;
export const SIGNAL_POLICY_KEY = `${PREFIX}policy`;
