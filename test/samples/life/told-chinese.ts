/*
 * Holds four records of what the user tells the agent in Chinese, each with the answer that a good
 * model gives on reading it. There is no file here: the text sits in "told", and the reading adds
 * a title, since such a record has no name of its own. The user speaks in the first person, so the
 * user's opinions go through ownView, while an opinion that the text gives to somebody else goes
 * through othersView with its holder. Ids tie assets, events and nicknames together within one
 * reading, and the days in text and events are counted back from today by the same numbers.
 */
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
  relation,
  thing,
} from "./answers.ts";
import { daysBack, inChinese, type LifeRecord } from "./record.ts";

/**
 * Events have their own days, which may lie before the record: "home" was told 780 days ago about
 * days 790 and 781. Where the text gives no day, as for the childhood memory, the date is null. An
 * event gets an id where a view refers to it, as "cog_design" does to "visit". Nicknames differ in
 * certainty: one candidate with a targetRef for 老陈, two rival ones for 阿宝 and QC, none for 王医生.
 * For QC, entryType follows the spread so that it overrides a value set by nickname. The market's
 * figures fit together: 7820 for 46 cups is 170 each.
 */
export const TOLD_IN_CHINESE = [
  {
    key: "home",
    daysAgo: 780,
    told: `${inChinese(790)}搬回了杭州，工作改成远程。${inChinese(781)}去山里见了陈默，他是梅坞茶社的主人，以前在深圳写过十年程序。陈默认为杯子太厚会把好茶喝糟。我试了他的三只杯子，同一壶茶真的不一样，所以我觉得器物应该从茶出发来设计。走的时候老陈塞给我半斤秋茶。`,
    confirms: { 老陈: "陈默" },
    reading: {
      title: "回杭州，在梅坞茶社见陈默",
      summary:
        "搬回杭州后去见了梅坞茶社的陈默。同一壶茶用三只杯子喝出了不同，由此觉得器物应该从茶出发来设计。",
      tags: ["茶", "生活"],
      assets: [
        person("ent_chen", "陈默", "梅坞茶社的主人，以前在深圳写程序。", "去山里见了陈默"),
        org("ent_meiwu", "梅坞茶社", "杭州山里的一家茶社。", "他是梅坞茶社的主人"),
        othersView(
          "cog_thick",
          "厚杯糟蹋好茶",
          "杯子太厚会把好茶喝糟。",
          "陈默认为杯子太厚会把好茶喝糟",
          heldBy("ent_chen", "陈默"),
        ),
        fact("cl_cups", "杯子改变口感", "同一壶茶，用三只杯子喝起来不一样。", "同一壶茶真的不一样"),
        ownView(
          "cog_design",
          "从茶出发设计",
          "器物应该从茶出发来设计。",
          "我觉得器物应该从茶出发来设计",
          { eventRefs: ["visit"] },
        ),
      ],
      edges: [
        relation("ent_chen", "part_of", "ent_meiwu", "他是梅坞茶社的主人"),
        relation(
          "cog_design",
          "derived_from",
          "cl_cups",
          "同一壶茶真的不一样，所以我觉得器物应该从茶出发来设计",
        ),
      ],
      memory_events: [
        event(daysBack(790), "搬回杭州", "搬回了杭州，工作改成远程"),
        event(daysBack(781), "去山里见陈默", "去山里见了陈默", {
          id: "visit",
          participants: ["ent_chen"],
        }),
        event(null, "陈默在深圳写程序", "以前在深圳写过十年程序", happenedTo("ent_chen")),
      ],
      dictionary: [
        nickname("老陈", "person", "走的时候老陈塞给我半斤秋茶", {
          label: "陈默",
          targetRef: "ent_chen",
          reason: "这次见的就是陈默，姓氏相同。",
        }),
      ],
    },
  },
  {
    key: "wrist",
    daysAgo: 200,
    told: `${inChinese(201)}去医院看了右手腕，诊断是腱鞘炎，王医生让我停拉坯三个星期。回头想想，连着赶工四十天是我自己没安排好。以后每天拉坯不超过四小时。`,
    reading: {
      title: "手腕腱鞘炎，停工三周",
      summary:
        "右手腕诊断为腱鞘炎，要停拉坯三个星期。反思了连续赶工，决定以后每天拉坯不超过四小时。",
      tags: ["健康"],
      assets: [
        fact("cl_wrist", "右腕腱鞘炎", "右手腕诊断为腱鞘炎，需要停拉坯三个星期。", "诊断是腱鞘炎", {
          sensitiveCategories: ["health"],
        }),
        ownView(
          "cog_rush",
          "赶工是没安排好",
          "连着赶工四十天，是自己没有安排好。",
          "连着赶工四十天是我自己没安排好",
          { kind: "reflection" },
        ),
        ownView(
          "cog_hours",
          "每天最多四小时",
          "每天拉坯不超过四小时。",
          "以后每天拉坯不超过四小时",
          { kind: "preference", scope: { level: "global" } },
        ),
      ],
      memory_events: [
        event(daysBack(201), "去医院看手腕", "去医院看了右手腕", {
          sensitiveCategories: ["health"],
        }),
      ],
      dictionary: [nickname("王医生", "person", "王医生让我停拉坯三个星期")],
    },
  },
  {
    key: "mother",
    daysAgo: 20,
    told: `${inChinese(21)}是妈妈沈玉兰的六十五岁生日，我送了她一把自己做的壶。她翻出外婆留下的那只青瓷碗，碗底有三颗锔钉。小时候我把它摔过一次，外婆没骂我，带我去巷口看人锔碗。我觉得修过的东西比新的更值得留着。阿宝说明年想来学手艺。`,
    reading: {
      title: "妈妈的生日和外婆的碗",
      summary: "妈妈六十五岁生日，送了一把自己做的壶。外婆留下的锔过的青瓷碗，让人想起小时候的事。",
      tags: ["家人", "生活"],
      assets: [
        person("ent_mother", "沈玉兰", "妈妈。", "妈妈沈玉兰", { aliases: ["妈妈"] }),
        thing("ent_bowl", "外婆的青瓷碗", "外婆留下的碗，碗底有三颗锔钉。", "外婆留下的那只青瓷碗"),
        ownView(
          "cog_mended",
          "修过的更值得留",
          "修过的东西比新的更值得留着。",
          "我觉得修过的东西比新的更值得留着",
          { aboutRefs: ["ent_bowl"] },
        ),
      ],
      memory_events: [
        event(daysBack(21), "给妈妈过六十五岁生日", "是妈妈沈玉兰的六十五岁生日", {
          body: "送了一把自己做的壶。",
          participants: ["ent_mother"],
        }),
        event(null, "小时候跟外婆去看锔碗", "外婆没骂我，带我去巷口看人锔碗"),
      ],
      dictionary: [
        nickname(
          "阿宝",
          "person",
          "阿宝说明年想来学手艺",
          { label: "家里的晚辈", reason: "在家人的生日聚会上说想学手艺。" },
          { label: "妈妈的邻居", reason: "也可能是来祝寿的熟人。" },
        ),
      ],
    },
  },
  {
    key: "market",
    daysAgo: 1,
    told: `${inChinese(12)}和周岚去运河手作市集摆摊，两天卖了 46 只杯子，收入 7820 元。摆出热茶让人试喝以后，停下来的人多了一倍。我猜让人先用再买，比打折管用。${inChinese(1)}和陈默吃饭，我们定了明年春天合办一场茶会。他说 QC 的事不用我操心。`,
    reading: {
      title: "运河市集摆摊和春天的茶会",
      summary:
        "在运河手作市集两天卖了 46 只杯子，收入 7820 元；试喝让停下来的人多了一倍。和陈默定了明年春天合办茶会。",
      tags: ["Selling", "茶"],
      assets: [
        person("ent_zhou", "周岚", "一起在市集摆摊。", "和周岚去运河手作市集摆摊", {
          aliases: ["小周"],
        }),
        person("ent_chen", "陈默", "要合办一场茶会。", "和陈默吃饭", { aliases: ["老陈"] }),
        fact(
          "cl_tasting",
          "试喝留住客人",
          "摆出热茶让人试喝以后，停下来的人多了一倍。",
          "停下来的人多了一倍",
        ),
        ownView(
          "cog_try",
          "先用再买",
          "让人先用再买，比打折管用。",
          "我猜让人先用再买，比打折管用",
          { kind: "hypothesis", stance: "undecided", eventRefs: ["stall"] },
        ),
      ],
      edges: [
        relation("cl_tasting", "supports", "cog_try", "停下来的人多了一倍。我猜让人先用再买"),
      ],
      memory_events: [
        event(daysBack(12), "在运河手作市集摆摊", "和周岚去运河手作市集摆摊", {
          id: "stall",
          body: "两天卖了 46 只杯子，收入 7820 元。",
          participants: ["ent_zhou"],
        }),
        event(daysBack(1), "决定合办春天的茶会", "我们定了明年春天合办一场茶会", {
          eventType: "decision",
          participants: ["ent_chen"],
        }),
      ],
      dictionary: [
        {
          ...nickname(
            "QC",
            "concept",
            "他说 QC 的事不用我操心",
            { label: "青瓷", reason: "是“青瓷”的拼音首字母。" },
            { label: "质量检查", reason: "茶会之前可能要验一批杯子。" },
          ),
          entryType: "abbr",
        },
      ],
    },
  },
] as const satisfies LifeRecord[];
