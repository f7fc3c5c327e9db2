/** Work on the topics cannot go on, for a reason that its caller can act on. */
export class GraphLinkError extends Error {
  override readonly name = "GraphLinkError";
  readonly code: "graph_link_running" | "graph_link_preview_changed";

  constructor(code: GraphLinkError["code"], message: string) {
    super(message);
    this.code = code;
  }
}
