/*
 * Holds six records of English files in different formats, from a PDF and a table to a chat export
 * and a web page, each with the answer that a good model gives on reading it. Plain formats are
 * written out as strings, while samplePdf and chatExport build the two that need a structure. Ids
 * link the assets, edges and events inside one reading, and the quotes point back to passages in
 * the content. Dates are worked out from today when the module loads, both in the texts and in the
 * events, so the two agree on whichever day the tests run. One record has no reading, for the case
 * in which the model's answer is useless.
 */
import { samplePdf } from "../files.ts";
import {
  event,
  fact,
  happenedTo,
  heldBy,
  org,
  othersView,
  person,
  project,
  relation,
  thing,
} from "./answers.ts";
import { claudeMessage } from "../chat-exports.ts";
import { daysBack, inEnglish, type LifeRecord } from "./record.ts";

/** A conversation as Claude's service exports it; the user speaks first. */
function chatExport(name: string, day: string, ...turns: string[]): string {
  // The speaker follows from the position alone: even indexes are the human's, odd ones the
  // assistant's. The three turns of the pricing chat thus become human, assistant, human, and a
  // turn put in or taken out in the middle swaps the speaker of those after it. A blank line
  // inside a turn splits it into separate arguments for claudeMessage, so the assistant's answer
  // there arrives as two pieces, the rule and then the sum, while the other two turns arrive as
  // one piece each. A single line break doesn't split, and stays inside its piece.
  const chat_messages = turns.map((text, index) =>
    claudeMessage(index % 2 ? "assistant" : "human", ...text.split("\n\n")),
  );
  // The export is a list of conversations, so even a single one is wrapped in an array. The day
  // must be an ISO date, as daysBack returns it, because the time is simply appended: "2025-03-12"
  // becomes "2025-03-12T12:00:00". There is no offset, and noon leaves twelve hours on either side
  // before a shift between time zones could move the conversation to another date. The uuid is the
  // same on each call, so a second export made here would carry the same id as the first.
  // JSON.stringify escapes the quotes and line breaks in the turns, which can therefore be written
  // as ordinary text.
  return JSON.stringify([{ uuid: "pricing", name, created_at: `${day}T12:00:00`, chat_messages }]);
}

/**
 * Negative day counts lie ahead: inEnglish(-3) and daysBack(-3) both give the day three days from
 * now, so the freight is still pending whenever the data loads. The pricing chat took place 275
 * days ago, five days before its record, and its event uses the day of the chat. Its sum holds: 35
 * minutes at £15 an hour is 8.75, plus 2.10 is 10.85, divided by 0.83 is about 13, doubled 26.
 * Most quotes are literal passages, but "C1 | Celadon" has a bar where the table has a comma, so a
 * search in the raw file won't find it.
 */
export const ENGLISH_FILES = [
  {
    key: "handbook",
    daysAgo: 905,
    file: "Firing handbook.pdf",
    content: samplePdf(
      [
        `Redcliffe Clay Club: firing handbook
Load the kiln only with bone-dry pots.
Damp pots burst in the kiln below 200 C.
Bisque the kiln to 1000 C, at 100 C an hour.
Quartz expands at 573 C, so slow the kiln there.`,
        `Glaze firing
Stoneware matures in the kiln at 1280 C.
Leave 5 mm between glazed pots in the kiln.
Put cones on every kiln shelf: they show the real heat work.
Opening the kiln above 150 C cracks the glaze.`,
      ],
      "Firing handbook",
    ),
    reading: {
      summary:
        "The club's rules for firing.\n\n## Bisque\n\n- Only bone-dry pots\n- To 1000 C, slowly around 573 C\n\n## Glaze\n\n- Stoneware at 1280 C\n- Keep the kiln shut above 150 C",
      tags: ["Pottery", "Firing"],
      assets: [
        fact(
          "dry",
          "Load bone-dry pots",
          "The kiln is loaded only with bone-dry pots.",
          "Load the kiln only with bone-dry pots",
          { kind: "method" },
        ),
        fact(
          "cl_burst",
          "Damp pots burst",
          "Damp pots burst in the kiln below 200 C.",
          "Damp pots burst in the kiln",
        ),
        fact(
          "bisque",
          "Bisque to 1000 C",
          "The kiln is bisque fired to 1000 C, at 100 C an hour.",
          "Bisque the kiln to 1000 C",
          { kind: "method" },
        ),
        fact(
          "quartz",
          "Quartz inversion",
          "Quartz expands at 573 C, where the kiln must go slowly.",
          "Quartz expands at 573 C",
          { kind: "concept" },
        ),
        fact(
          "cl_mature",
          "Stoneware matures at 1280",
          "Stoneware matures in the kiln at 1280 C.",
          "Stoneware matures in the kiln at 1280 C",
        ),
        fact(
          "gap",
          "5 mm between pots",
          "Glazed pots stand 5 mm apart in the kiln.",
          "Leave 5 mm between glazed pots",
          { kind: "method" },
        ),
        fact(
          "cones",
          "Cones on every shelf",
          "Cones on every kiln shelf show the real heat work.",
          "Put cones on every kiln shelf",
          { kind: "method" },
        ),
        fact(
          "cl_open",
          "Early opening cracks glaze",
          "Opening the kiln above 150 C cracks the glaze.",
          "Opening the kiln above 150 C cracks the glaze",
        ),
      ],
      edges: [
        relation("quartz", "supports", "bisque", "Quartz expands at 573 C, so slow the kiln there"),
      ],
    },
  },
  {
    key: "glaze-tests",
    daysAgo: 470,
    file: "Glaze tests.csv",
    content: `Tile,Glaze,Iron %,Kiln,Result
C1,Celadon,1.0,1280 C reduction,pale blue and even
C2,Celadon,2.0,1280 C reduction,olive green
C3,Celadon,1.0,1280 C oxidation,straw yellow
C4,Celadon,1.0,1240 C reduction,dull with pinholes
A1,Tea ash,0,1280 C reduction,runs off the foot
`,
    reading: {
      summary:
        "Five test tiles. Celadon with 1.0% iron at 1280 C in reduction gives the pale blue; the tea ash glaze runs.",
      tags: ["Pottery", "Firing"],
      assets: [
        thing(
          "ent_celadon",
          "Celadon",
          "The iron glaze that four of the tiles test.",
          "C1 | Celadon",
        ),
        fact(
          "cl_blue",
          "1% iron fires blue",
          "Celadon glaze with 1.0% iron leaves a reducing kiln at 1280 C pale blue and even.",
          "pale blue and even",
          { aboutRefs: ["ent_celadon"] },
        ),
        fact(
          "cl_olive",
          "2% iron fires olive",
          "Celadon glaze with 2.0% iron leaves the kiln olive green.",
          "olive green",
          { aboutRefs: ["ent_celadon"] },
        ),
        fact(
          "cl_straw",
          "Oxidation turns it yellow",
          "In an oxidising kiln the celadon glaze turns straw yellow.",
          "straw yellow",
          { aboutRefs: ["ent_celadon"] },
        ),
        fact(
          "cl_pinholes",
          "Pinholes at 1240 C",
          "At 1240 C the celadon glaze leaves the kiln dull, with pinholes.",
          "dull with pinholes",
          { aboutRefs: ["ent_celadon"] },
        ),
        fact(
          "cl_ash",
          "Ash glaze runs",
          "The ash glaze runs off the foot in a kiln at 1280 C.",
          "runs off the foot",
        ),
      ],
    },
  },
  {
    key: "pricing-chat",
    daysAgo: 270,
    file: "conversations.json",
    content: chatExport(
      "What should a cup cost?",
      daysBack(275),
      "A cup takes me 35 minutes in all, clay and gas come to £2.10, and about one in six is a second. What should I charge?",
      "A common rule is to add labour to materials, divide by the yield, and double it for retail.\n\nAt £15 an hour that is (8.75 + 2.10) / 0.83, about £13, so **£26 in a shop**. I would sell seconds only at the studio, so that they don't undercut the rest.",
      "That's more than I dared to ask. I'll try £26 at the next market.",
    ),
    reading: {
      summary:
        "A cup takes 35 minutes and £2.10 of materials. The assistant's rule gives £26 retail, which is to be tried at the next market.",
      tags: ["Selling", "Studio"],
      assets: [
        fact(
          "cl_cost",
          "What a cup costs",
          "A cup takes 35 minutes and £2.10 of clay and gas; about one in six is a second.",
          "A cup takes me 35 minutes in all",
          { assertedBy: "user" },
        ),
        fact(
          "pricing",
          "Cost, yield, double",
          "Add labour to materials, divide by the yield, and double it for retail: £26 a cup.",
          "add labour to materials, divide by the yield",
          { kind: "framework", assertedBy: "assistant" },
        ),
        othersView(
          "cog_seconds",
          "Seconds only at the studio",
          "Seconds should be sold only at the studio.",
          "I would sell seconds only at the studio",
          { assertedBy: "assistant" },
        ),
      ],
      memory_events: [
        event(daysBack(275), "Decided to try £26 a cup", "I'll try £26 at the next market", {
          eventType: "decision",
        }),
      ],
    },
  },
  {
    key: "essay",
    daysAgo: 150,
    file: "Stay small.html",
    content: `<!doctype html><html><head><title>Stay small</title></head><body><article>
<h1>Stay small</h1><p>By Tomas Eklund, for The Slow Workshop</p>
<p>I closed my second workshop in 2019, and it was the best thing I ever did for my chairs. Growth turns a maker into a manager. With nine people on the payroll I touched wood on Sundays only.</p>
<p>Everybody tells you that a full order book means you must hire. I think <em>a waiting list is better than a bigger workshop</em>, because growth costs you the work you came for.</p>
<p>Our survey of 212 makers found that those with one to three people earned the most per hour.</p>
</article></body></html>`,
    reading: {
      summary:
        "Tomas Eklund, a chair maker, argues that growth turns makers into managers, and that a waiting list beats a bigger workshop.",
      tags: ["Studio", "Reading"],
      assets: [
        person(
          "ent_tomas",
          "Tomas Eklund",
          "A chair maker who writes for The Slow Workshop.",
          "By Tomas Eklund",
        ),
        org(
          "ent_slow",
          "The Slow Workshop",
          "The magazine that published the essay.",
          "for The Slow Workshop",
        ),
        othersView(
          "cog_manager",
          "Growth makes managers",
          "Growth turns a maker into a manager.",
          "Growth turns a maker into a manager",
          { assertedName: "Tomas Eklund", assertedRef: "ent_tomas" },
        ),
        othersView(
          "cog_list",
          "Prefer a waiting list",
          "A waiting list is better than a bigger workshop.",
          "a waiting list is better than a bigger workshop",
          { assertedName: "Tomas Eklund", assertedRef: "ent_tomas" },
        ),
        fact(
          "cl_survey",
          "Small shops earn most",
          "Of 212 makers, those with one to three people earned the most per hour.",
          "those with one to three people earned the most per hour",
        ),
      ],
      edges: [
        relation(
          "cog_list",
          "derived_from",
          "cog_manager",
          "because growth costs you the work you came for",
        ),
      ],
      memory_events: [
        event(
          "2019",
          "Tomas closed his second workshop",
          "I closed my second workshop in 2019",
          happenedTo("ent_tomas"),
        ),
      ],
    },
  },
  {
    key: "order-notes",
    daysAgo: 9,
    file: "London order, check-in.md",
    content: `# London order, check-in

${inEnglish(9)}, by video. Priya Nair, Owen Hale, Lin Xia.

## Where we are

- The London order has moved from glazing to its last firing at Heron Studio.
- Owen Hale packs for the London order. In his trial, moulded pulp cut breakage from 6% to 1%.
- Priya believes a card with the maker's name sells the cup.

## Next

- [ ] Owen books the freight by ${inEnglish(-3)}
- [ ] Photographs for the shop window, no date yet
`,
    reading: {
      summary:
        "The London order is in its last firing. Moulded pulp cut breakage from 6% to 1%; Owen Hale books the freight.",
      tags: ["Selling", "Studio"],
      assets: [
        project(
          "ent_order",
          "London order",
          "The cups for the shop in London.",
          "The London order has moved",
        ),
        project("ent_heron", "Heron Studio", "Fires the London order.", "at Heron Studio", {
          aliases: ["the shed"],
        }),
        // Nobody has said that she is the Priya of the call, so the user is asked.
        person(
          "ent_priya",
          "Priya Nair",
          "Took part in the check-in on the London order.",
          "Priya Nair, Owen Hale",
        ),
        person("ent_owen", "Owen Hale", "Packs and ships the London order.", "Owen Hale packs"),
        fact(
          "cl_pulp",
          "Pulp cuts breakage",
          "Moulded pulp cut breakage from 6% to 1%.",
          "moulded pulp cut breakage from 6% to 1%",
          { aboutRefs: ["ent_order"] },
        ),
        othersView(
          "cog_card",
          "A name card sells",
          "A card with the maker's name sells the cup.",
          "a card with the maker's name sells the cup",
          heldBy("ent_priya", "Priya Nair"),
        ),
      ],
      edges: [
        relation("ent_order", "belongs_to_project", "ent_heron", "its last firing at Heron Studio"),
        relation(
          "ent_owen",
          "participated_in",
          "ent_order",
          "Owen Hale packs for the London order",
        ),
      ],
      memory_events: [
        event(
          daysBack(9),
          "London order in its last firing",
          "has moved from glazing to its last firing",
          {
            ...happenedTo("ent_order"),
            eventType: "state_change",
            entityRef: "ent_order",
            fromState: "glazing",
            toState: "last firing",
          },
        ),
        event(daysBack(-3), "Owen books the freight", "Owen books the freight", {
          ...happenedTo("ent_owen"),
          eventType: "action",
          ownerRef: "ent_owen",
          projectRef: "ent_order",
          dueAt: daysBack(-3),
          actionStatus: "pending",
        }),
      ],
    },
  },
  {
    key: "failed",
    daysAgo: 4,
    file: "Clay supplier's quote.txt",
    content: `Quote 2291, Dunmore Minerals

White stoneware, 12.5 kg bags: 40 at £11.80
Potash feldspar, 25 kg: 2 at £38.00
Delivery by pallet, about three weeks. Prices hold for 30 days.
`,
    reading: null,
  },
] as const satisfies LifeRecord[];
