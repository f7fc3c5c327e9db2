import { createContext, type ComponentType } from "react";
import type { WebLinks } from "./citation-marks.ts";

/**
 * Marks travel through the Markdown parser as autolinks of this scheme. Unlike a link in brackets, an
 * autolink is not made an image by a "!" before it, and it ends a bare web address.
 */
export const EV_HREF = "ev:";

/** What a turn lends its texts, so that their citations show as marks; without it they are left out. */
export interface TurnCitations {
  webLinks: WebLinks;
  /** Draws one mark. It has to stay the same component. */
  Mark: ComponentType<{ id: string }>;
}

export const TurnCitationsContext = createContext<TurnCitations | null>(null);
