import { defineMessages } from "#language";

/** Why an operation was refused, in the language of the request. */
export const managingMessages = defineMessages(
  {
    kindMismatch: "内容类别与子类型不一致",
    holderNotEntity: "归属必须指向已有实体",
    noSourceHolder: "只有明确的来源作者或说话人标识才可批量沿用",
    subjectNotEntity: "事件主体必须指向已有实体",
    quoteMissing: "请提供同一来源中的原文引文",
    quoteNotLocated: "引文必须在同一来源原文中唯一定位,请补充或修正引文",
    reclassifyMissing: "要改判的内容不存在",
    reclassifyEmpty: "没有可改判的有效断言",
    mergeMismatch: "只能合并同一类别和子类型的实体身份",
    joinMissing: "要合并的人、组织、项目或概念不存在,请重新查找",
    redactedMeanwhile: "整理期间原文有内容被抹除,请重新整理",
    adopted: (title: string) => `用户将「${title}」确认为自己的认知,态度尚未明确`,
  },
  {
    kindMismatch: "The content category and subtype do not match",
    holderNotEntity: "Attribution must refer to an existing entity",
    noSourceHolder: "Only a known source author or speaker can be applied across this source",
    subjectNotEntity: "The event subject must refer to an existing entity",
    quoteMissing: "Provide a quote from the same source",
    quoteNotLocated:
      "The quote must match one location in the same source; extend or correct the quote",
    reclassifyMissing: "The content to reclassify was not found",
    reclassifyEmpty: "There is no valid assertion to reclassify",
    mergeMismatch: "Only identities with the same category and subtype can be merged",
    joinMissing: "One of the people or things to join was not found; look them up again",
    redactedMeanwhile: "Text of this record was redacted while it was being read; read it again",
    adopted: (title) =>
      `User recorded "${title}" as their own cognition; their stance is undecided`,
  },
);
