import {
  event,
  fact,
  happenedTo,
  heldBy,
  nickname,
  org,
  othersView,
  ownView,
  person,
  project,
  relation,
} from "./answers.ts";
import { daysBack, inEnglish, type LifeRecord } from "./record.ts";

export const TOLD_IN_ENGLISH = [
  {
    key: "first-class",
    daysAgo: 1060,
    told: `Had my first throwing class on ${inEnglish(1061)}. Maggie Thorne teaches it at the Redcliffe Clay Club. Six bowls, six collapses, and I haven't been this happy in months. Maggie says you should cut every tenth pot in half, or you never learn how thick your walls are. She was a nurse for twenty years before she took up clay. I think better when my hands are busy. Mags wants us in old shoes next time.`,
    confirms: { Mags: "Maggie Thorne" },
    reading: {
      title: "First throwing class with Maggie",
      summary:
        "A first throwing class with Maggie Thorne at the Redcliffe Clay Club. Every bowl collapsed, and it was a happy evening all the same.",
      tags: ["Pottery", "Learning"],
      assets: [
        person(
          "ent_maggie",
          "Maggie Thorne",
          "Teaches throwing at the Redcliffe Clay Club; a nurse before that.",
          "Maggie Thorne teaches it",
        ),
        org(
          "ent_club",
          "Redcliffe Clay Club",
          "The pottery club in which the classes are held.",
          "at the Redcliffe Clay Club",
        ),
        othersView(
          "cog_cut",
          "Cut every tenth pot",
          "Cutting every tenth pot in half teaches how thick its walls are.",
          "you should cut every tenth pot in half",
          heldBy("ent_maggie", "Maggie Thorne"),
        ),
        ownView(
          "cog_hands",
          "Busy hands think better",
          "I think better when my hands are busy.",
          "I think better when my hands are busy",
          { kind: "insight", eventRefs: ["class"] },
        ),
      ],
      edges: [
        relation(
          "ent_maggie",
          "part_of",
          "ent_club",
          "Maggie Thorne teaches it at the Redcliffe Clay Club",
        ),
      ],
      memory_events: [
        event(daysBack(1061), "First throwing class", "Had my first throwing class", {
          id: "class",
          body: "Six bowls, six collapses.",
          participants: ["ent_maggie"],
        }),
        event(
          null,
          "Maggie worked as a nurse",
          "She was a nurse for twenty years",
          happenedTo("ent_maggie"),
        ),
      ],
      dictionary: [
        nickname("Mags", "person", "Mags wants us in old shoes next time", {
          label: "Maggie Thorne",
          targetRef: "ent_maggie",
          reason: "She teaches the class, and Mags is short for Maggie.",
        }),
      ],
    },
  },
  {
    key: "notice",
    daysAgo: 610,
    told: `I handed in my notice at Fieldnote on ${inEnglish(612)}, after six years of designing checkout screens. The plan is Heron Studio: teaware only, small batches, in the old boathouse. My savings cover 14 months, so I will not take a loan. I'm against selling wholesale, because shops keep half the price. Maggie Thorne rang on ${inEnglish(611)} and offered to be the studio's adviser. I get the keys to the shed next month.`,
    confirms: { "the shed": "Heron Studio" },
    reading: {
      title: "Leaving Fieldnote for Heron Studio",
      summary:
        "Gave notice at Fieldnote to start Heron Studio, which will make teaware in small batches. Savings cover 14 months; no loan and no wholesale.",
      tags: ["Studio", "Career"],
      assets: [
        org(
          "ent_fieldnote",
          "Fieldnote",
          "The employer of six years, where the work was checkout screens.",
          "my notice at Fieldnote",
        ),
        project(
          "ent_heron",
          "Heron Studio",
          "A studio for teaware in small batches, in an old boathouse.",
          "The plan is Heron Studio",
        ),
        person(
          "ent_maggie",
          "Maggie Thorne",
          "Offered to advise the studio.",
          "Maggie Thorne rang",
          { aliases: ["Mags"] },
        ),
        fact(
          "cl_savings",
          "Savings for 14 months",
          "The savings cover 14 months.",
          "My savings cover 14 months",
        ),
        ownView("cog_loan", "Take a loan", "The studio takes a loan.", "I will not take a loan", {
          stance: "opposed",
          aboutRefs: ["ent_heron"],
        }),
        ownView(
          "cog_wholesale",
          "Sell wholesale",
          "The studio sells wholesale, although shops keep half the price.",
          "I'm against selling wholesale",
          { stance: "opposed", aboutRefs: ["ent_heron"] },
        ),
      ],
      edges: [
        relation(
          "cog_loan",
          "derived_from",
          "cl_savings",
          "My savings cover 14 months, so I will not take a loan",
        ),
        relation(
          "ent_maggie",
          "participated_in",
          "ent_heron",
          "offered to be the studio's adviser",
        ),
      ],
      memory_events: [
        event(daysBack(612), "Gave notice at Fieldnote", "I handed in my notice at Fieldnote", {
          eventType: "decision",
          projectRef: "ent_heron",
        }),
        event(daysBack(611), "Maggie offered to advise", "Maggie Thorne rang", {
          participants: ["ent_maggie"],
        }),
      ],
      dictionary: [
        nickname("the shed", "project", "I get the keys to the shed next month", {
          label: "Heron Studio",
          targetRef: "ent_heron",
          reason: "The studio is to be in an old boathouse.",
        }),
      ],
    },
  },
  {
    key: "wholesale",
    daysAgo: 95,
    told: `Long call with Priya Nair on ${inEnglish(96)}. She buys for Leaf & Ember in London and wants 120 celadon cups at £14 each. I've changed my mind: one steady shop is worth the lower price, because the winter markets brought in only £900. So I said yes, and Heron Studio has its first stockist. Priya thinks handmade cups should differ a little from each other. She ran a tea stall in Leeds before the shop. She'll send the PO through Dev.`,
    reading: {
      title: "A first wholesale order from London",
      summary:
        "Priya Nair of Leaf & Ember orders 120 celadon cups at £14 each. After a poor winter at the markets, one steady shop now seems worth the lower price.",
      tags: ["Studio", "Selling"],
      assets: [
        person(
          "ent_priya",
          "Priya Nair",
          "Buys for Leaf & Ember in London.",
          "Long call with Priya Nair",
        ),
        org(
          "ent_leaf",
          "Leaf & Ember",
          "A tea shop in London, and the studio's first stockist.",
          "She buys for Leaf & Ember in London",
        ),
        project(
          "ent_heron",
          "Heron Studio",
          "Has its first stockist.",
          "Heron Studio has its first stockist",
          { aliases: ["the shed"] },
        ),
        fact(
          "cl_winter",
          "Winter markets made £900",
          "The winter markets brought in only £900.",
          "the winter markets brought in only £900",
        ),
        ownView(
          "cog_shop",
          "One steady shop pays",
          "One steady wholesale shop is worth the lower price.",
          "one steady shop is worth the lower price",
          { aliases: ["wholesale"], aboutRefs: ["ent_heron", "ent_leaf"], eventRefs: ["yes"] },
        ),
        othersView(
          "cog_differ",
          "Cups should differ",
          "Handmade cups should differ a little from each other.",
          "handmade cups should differ a little",
          heldBy("ent_priya", "Priya Nair"),
        ),
      ],
      edges: [
        relation("ent_priya", "part_of", "ent_leaf", "She buys for Leaf & Ember in London"),
        relation(
          "cog_shop",
          "derived_from",
          "cl_winter",
          "because the winter markets brought in only £900",
        ),
        relation("ent_leaf", "related_to", "ent_heron", "Heron Studio has its first stockist"),
      ],
      memory_events: [
        event(daysBack(96), "Call with Priya Nair", "Long call with Priya Nair", {
          participants: ["ent_priya"],
        }),
        event(daysBack(96), "Accepted the wholesale order", "So I said yes", {
          id: "yes",
          eventType: "decision",
          body: "120 celadon cups at £14 each for Leaf & Ember.",
          projectRef: "ent_heron",
        }),
        event(
          null,
          "Priya ran a tea stall in Leeds",
          "She ran a tea stall in Leeds",
          happenedTo("ent_priya"),
        ),
      ],
      dictionary: [nickname("Dev", "person", "She'll send the PO through Dev")],
    },
  },
  {
    key: "apprentice",
    daysAgo: 2,
    told: `Unloaded the last cups for London on ${inEnglish(3)}: 131 good ones out of 140, the best yield so far. I have to ship them by ${inEnglish(-6)}. Maggie Thorne visited on ${inEnglish(5)} and thinks I need a second pair of hands. Should I take on an apprentice? I honestly don't know yet. I do know that I prefer glazing in the morning, before any email.`,
    reading: {
      title: "London cups fired; an apprentice?",
      summary:
        "The cups for London are fired, 131 good ones out of 140, and must be shipped within days. Maggie suggests help; whether to take an apprentice is open.",
      tags: ["Studio", "Pottery"],
      assets: [
        person("ent_maggie", "Maggie Thorne", "Visited the studio.", "Maggie Thorne visited", {
          aliases: ["Mags"],
        }),
        othersView(
          "cog_help",
          "A second pair of hands",
          "The studio needs a second pair of hands.",
          "thinks I need a second pair of hands",
          heldBy("ent_maggie", "Maggie Thorne"),
        ),
        ownView(
          "cog_apprentice",
          "Take an apprentice?",
          "Should the studio take on an apprentice?",
          "Should I take on an apprentice?",
          { kind: "question", stance: "undecided" },
        ),
        ownView(
          "cog_morning",
          "Glaze in the morning",
          "Prefers glazing in the morning, before any email.",
          "I prefer glazing in the morning",
          { kind: "preference", scope: { level: "domain", domain: "studio work" } },
        ),
      ],
      memory_events: [
        event(daysBack(5), "Maggie visited", "Maggie Thorne visited", {
          participants: ["ent_maggie"],
        }),
        event(daysBack(3), "Unloaded the cups for London", "Unloaded the last cups for London", {
          body: "131 good ones out of 140, the best yield so far.",
        }),
        event(daysBack(-6), "Ship the cups to London", "I have to ship them by", {
          eventType: "action",
          dueAt: daysBack(-6),
          actionStatus: "pending",
        }),
      ],
    },
  },
] as const satisfies LifeRecord[];
