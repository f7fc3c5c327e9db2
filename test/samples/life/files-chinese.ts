/*
 * Holds four records of Chinese documents, each pairing a file's content with the answer that a
 * good model gives on reading it. The helpers build the parts of each answer, and short ids such
 * as "ent_chen" tie its assets, edges and events together. Dates are counted back from today when
 * the module loads, so the text of a record and the events in its reading move together. The list
 * then goes to index.ts, which merges it with the other lists and sorts by daysAgo, so the place
 * of a record here decides nothing unless two share a day.
 */
import { sampleDocx } from "../files.ts";
import {
  event,
  fact,
  happenedTo,
  heldBy,
  nickname,
  nobodysView,
  othersView,
  person,
  project,
  relation,
  thing,
} from "./answers.ts";
import { daysBack, inChinese, type LifeRecord } from "./record.ts";

/**
 * Builds the bytes of a Word document from plain strings, one paragraph for each, and leaves the
 * packing to sampleDocx. The text goes into the XML as it stands, so a string must not hold a bare
 * "&" or "<": either would break the markup around it. Called with no strings, it passes an empty
 * body to sampleDocx.
 */
function wordFile(...paragraphs: string[]): Uint8Array {
  // Each string gets its own w:p, with one run and one text node inside, so the seven strings of
  // the brewing guide become seven paragraphs and a sentence never runs on into the next. The
  // empty separator matters: a plain join would put commas between the paragraphs, as stray text
  // outside them. The text node doesn't ask for its spaces to be preserved, so a string shouldn't
  // depend on spaces at its start or end.
  return sampleDocx(paragraphs.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join(""));
}

/**
 * The quotes in a reading are copied word for word from the content, so a change to one needs the
 * same change in the other. In "meeting" the quote for the packaging sample starts just after the
 * date, which keeps it fixed while the date moves; dueAt takes the same 520 days as the text. The
 * roundtable names no speakers, so its views go through nobodysView, and its nickname comes
 * without a candidate. Because of "as const", the keys stay literal types, from which index.ts
 * derives RecordKey, while "satisfies" still checks the shape of each record.
 */
export const CHINESE_FILES = [
  {
    key: "tea-article",
    daysAgo: 700,
    file: "一杯龙井的来历.md",
    content: `# 一杯龙井的来历

文 / 许知秋

清明前采的茶叫明前茶，芽小，产量低。一斤干茶大约要三万六千个芽头。

鲜叶采回来，先摊放六到十二小时，茶的青草气才会散掉。然后下锅杀青，高温让茶叶停止氧化，所以龙井能一直是绿的。

## 买茶和存茶

我一直觉得，明前茶被高估了。雨前茶更耐泡，价钱只有一半，自己喝再合适不过。

绿茶怕光怕潮，密封冷藏可以放一年。
`,
    reading: {
      summary:
        "许知秋介绍龙井的采摘、摊放、杀青和保存，并认为明前茶被高估了，自己喝选雨前茶更合适。",
      tags: ["茶", "Reading"],
      assets: [
        person("ent_xu", "许知秋", "这篇文章的作者。", "文 / 许知秋"),
        thing("ent_longjing", "龙井", "杭州出产的绿茶。", "所以龙井能一直是绿的"),
        fact("mingqian", "明前茶", "清明前采的茶，芽小，产量低。", "清明前采的茶叫明前茶", {
          kind: "concept",
          aboutRefs: ["ent_longjing"],
        }),
        fact(
          "cl_buds",
          "一斤三万六千芽",
          "一斤干茶大约要三万六千个芽头。",
          "一斤干茶大约要三万六千个芽头",
        ),
        fact(
          "withering",
          "摊放去青草气",
          "鲜叶摊放六到十二小时，茶的青草气才会散掉。",
          "先摊放六到十二小时",
          { kind: "method" },
        ),
        fact("fixing", "杀青", "用高温让茶叶停止氧化。", "高温让茶叶停止氧化", {
          kind: "concept",
          aboutRefs: ["ent_longjing"],
        }),
        fact(
          "cl_yuqian",
          "雨前茶更耐泡",
          "雨前茶更耐泡，价钱只有明前茶的一半。",
          "雨前茶更耐泡，价钱只有一半",
        ),
        fact(
          "storing",
          "绿茶密封冷藏",
          "绿茶怕光怕潮，密封冷藏可以放一年。",
          "密封冷藏可以放一年",
          { kind: "method" },
        ),
        othersView(
          "cog_overrated",
          "明前茶被高估",
          "明前茶被高估了。",
          "我一直觉得，明前茶被高估了",
          { assertedName: "许知秋", assertedRef: "ent_xu" },
        ),
      ],
      edges: [
        relation("fixing", "after", "withering", "茶的青草气才会散掉。然后下锅杀青"),
        relation("cl_yuqian", "supports", "cog_overrated", "明前茶被高估了。雨前茶更耐泡"),
      ],
    },
  },
  {
    key: "meeting",
    daysAgo: 540,
    file: "山岚茶具启动会.md",
    content: `# 山岚茶具启动会

${inChinese(540)}，梅坞茶社。到会：陈默、周岚、林夏。

## 讨论

- 山岚茶具是 Heron Studio 的第一个系列：一壶、一公道、四只杯。
- 陈默负责试茶。他认为杯口不能厚过两毫米。
- 周岚负责包装和摄影。她主张不用礼盒，用旧茶布包。
- 首批定为 60 套，每套 680 元。

## 待办

- [x] 周岚在${inChinese(520)}前出包装样
- [ ] 样品寄给小周看看
`,
    confirms: { 小周: "周岚" },
    reading: {
      summary:
        "山岚茶具是工作室的第一个系列，首批 60 套，每套 680 元。陈默试茶，周岚负责包装和摄影。",
      tags: ["Studio", "茶"],
      assets: [
        project(
          "ent_shanlan",
          "山岚茶具",
          "一壶、一公道、四只杯；首批 60 套，每套 680 元。",
          "山岚茶具是 Heron Studio 的第一个系列",
        ),
        project(
          "ent_heron",
          "Heron Studio",
          "第一个系列是山岚茶具。",
          "Heron Studio 的第一个系列",
          { aliases: ["the shed"] },
        ),
        person("ent_chen", "陈默", "为山岚茶具试茶。", "陈默负责试茶", { aliases: ["老陈"] }),
        person("ent_zhou", "周岚", "负责山岚茶具的包装和摄影。", "周岚负责包装和摄影"),
        othersView(
          "cog_rim",
          "杯口两毫米以内",
          "杯口不能厚过两毫米。",
          "他认为杯口不能厚过两毫米",
          { ...heldBy("ent_chen", "陈默"), aboutRefs: ["ent_shanlan"] },
        ),
        othersView(
          "cog_cloth",
          "用旧茶布包装",
          "不用礼盒，用旧茶布包。",
          "她主张不用礼盒，用旧茶布包",
          { ...heldBy("ent_zhou", "周岚"), aboutRefs: ["ent_shanlan"] },
        ),
      ],
      edges: [
        relation("ent_shanlan", "part_of", "ent_heron", "山岚茶具是 Heron Studio 的第一个系列"),
        relation("ent_chen", "participated_in", "ent_shanlan", "陈默负责试茶"),
        relation("ent_zhou", "participated_in", "ent_shanlan", "周岚负责包装和摄影"),
      ],
      memory_events: [
        event(daysBack(540), "首批定为 60 套", "首批定为 60 套，每套 680 元", {
          ...happenedTo("ent_shanlan"),
          eventType: "decision",
          participants: ["ent_chen", "ent_zhou"],
        }),
        event(daysBack(520), "周岚出包装样", "前出包装样", {
          ...happenedTo("ent_zhou"),
          eventType: "action",
          ownerRef: "ent_zhou",
          projectRef: "ent_shanlan",
          dueAt: daysBack(520),
          actionStatus: "done",
        }),
      ],
      dictionary: [
        nickname("小周", "person", "样品寄给小周看看", {
          label: "周岚",
          targetRef: "ent_zhou",
          reason: "到会的人里只有周岚姓周。",
        }),
      ],
    },
  },
  {
    key: "brewing",
    daysAgo: 330,
    file: "冲泡手册.docx",
    content: wordFile(
      "冲泡手册（随茶具附送）",
      "泡茶之前先温杯，香气出得更快。",
      "绿茶用八十度的水，水太烫茶汤会苦。",
      "茶和水的比例是一比五十，三克茶配一百五十毫升水。",
      "乌龙茶要用沸水，第一泡二十秒就出汤。",
      "硬水会让茶汤发暗，最好用软水。",
      "每一泡都把茶汤倒尽，下一泡才不会涩。",
    ),
    reading: {
      summary: "随茶具附送的冲泡说明：温杯、水温、茶水比例、用水和出汤。",
      tags: ["茶"],
      assets: [
        fact("warming", "先温杯", "泡茶之前先温杯，香气出得更快。", "泡茶之前先温杯", {
          kind: "method",
        }),
        fact("green", "绿茶八十度", "绿茶用八十度的水冲泡。", "绿茶用八十度的水", {
          kind: "method",
        }),
        fact("cl_bitter", "水烫茶苦", "水太烫，绿茶的茶汤会苦。", "水太烫茶汤会苦"),
        fact("ratio", "茶水一比五十", "三克茶配一百五十毫升水。", "茶和水的比例是一比五十", {
          kind: "method",
        }),
        fact("oolong", "乌龙用沸水", "乌龙茶用沸水，第一泡二十秒出汤。", "乌龙茶要用沸水", {
          kind: "method",
        }),
        fact("cl_water", "硬水使汤发暗", "硬水会让茶汤发暗，最好用软水。", "硬水会让茶汤发暗"),
        fact("draining", "每泡倒尽", "每一泡都把茶汤倒尽，下一泡才不会涩。", "每一泡都把茶汤倒尽", {
          kind: "method",
        }),
      ],
      edges: [relation("cl_bitter", "supports", "green", "绿茶用八十度的水，水太烫茶汤会苦")],
    },
  },
  {
    key: "roundtable",
    daysAgo: 60,
    file: "手艺人圆桌速记.txt",
    content: `说话人1: 直播卖货会把手作的价格越压越低，这条路走不长。

说话人2: 不见得。让人看见做的过程，反而更愿意付钱。我们上个季度一半的订单是看了视频来的。

说话人1: 那是你们会拍。回头客才是小作坊的命。

说话人2: 这个倒是。下回把龙窑那边的人也叫上。
`,
    reading: {
      summary:
        "两位没有留下名字的手艺人争论直播卖货：一位担心压价，一位认为看见过程的人更愿意付钱。",
      tags: ["Selling"],
      assets: [
        nobodysView(
          "cog_live",
          "直播压低价格",
          "直播卖货会把手作的价格越压越低。",
          "直播卖货会把手作的价格越压越低",
        ),
        nobodysView(
          "cog_process",
          "看见过程愿付钱",
          "让人看见制作的过程，人们更愿意付钱。",
          "让人看见做的过程，反而更愿意付钱",
        ),
        nobodysView("cog_regulars", "回头客最要紧", "小作坊靠的是回头客。", "回头客才是小作坊的命"),
      ],
      edges: [relation("cog_process", "contradicts", "cog_live", "不见得。让人看见做的过程")],
      dictionary: [nickname("龙窑那边", "org", "下回把龙窑那边的人也叫上")],
    },
  },
] as const satisfies LifeRecord[];
