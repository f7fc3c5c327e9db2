/** A memory's name with what is said about it, if that says any more. */
export const headed = (name: string, text: string): string =>
  text && text !== name ? `${name}:${text}` : name;
