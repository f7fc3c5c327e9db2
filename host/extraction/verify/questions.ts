// What the verifier is asked about each item, and how its answers read as risks.
import type { VerifyAnswer, VerifyQuestion } from "#engine";
import type { StagedAsset, StagedEdge, StagedEvent, StagedWindow } from "#publishing";
import { oneLine } from "#text";

/** Questions by their dimensions, in the order in which they are asked. */
export type Questions = Record<string, VerifyQuestion>;

/**
 * Goes into the state of window and document requests alike, under the key 抽取政策 by which the
 * completeness questions refer to it. It also explains the assertedBy and stance codes that the
 * asset entries show, so a change to those codes has to be made here too.
 */
export const POLICY_NOTE =
  "Kestrilon 的抽取政策:只抽取可以复用的知识(概念、方法、主张、框架)、认知(观点、假设、洞见、反思、偏好、疑问)和实体(人、组织、项目、产品);流水账、寒暄、对前文的复述、常识和只在本段有意义的细节都不抽取。assertedBy 表示是谁说的:user 是用户本人,author 是资料作者,other_person 是别人,assistant 是助手。stance 表示说话人的态度:endorsed 认同,opposed 反对,undecided 未定,quoted 只是转述;它和名称连起来读,名称「用外包」加 opposed 就是不用外包。上传的资料和别人的话一律是 author 或 other_person,stance 为 quoted,无论作者多么肯定,因为上传不等于用户认同;只有用户自己明确表达的立场才是 endorsed 或 opposed。";

/** The dimensions whose "true" names a fault; in all others it says that the item is right. */
const FAULTS = new Set(["unsupported", "contradicted", "duplicate", "contradiction"]);

/** How likely the item is wrong in this dimension; null without a yes-or-no answer. */
export function riskOf(dimension: string, answer: VerifyAnswer | undefined): number | null {
  // A missing answer or a score, as for completeness, gives no risk. With an answer of 0.9,
  // "unsupported" has a risk of 0.9, but "evidence" only 0.1, since there yes means that the item
  // is right.
  if (answer?.type !== "noul") return null;
  // Rounded, or 1 - 0.2 and 1 - 0.65 could fall on the wrong side of a threshold.
  return FAULTS.has(dimension) ? answer.noul : Number((1 - answer.noul).toFixed(9));
}

/**
 * `yes` describes the answer "true". Where that names a fault, the dimension must be in FAULTS, or
 * riskOf reads its risk the wrong way round. Names from the model end up in the instructions,
 * hence oneLine.
 */
function whether(instructions: string, yes: string, no: string): VerifyQuestion {
  return { type: "noul", instructions: oneLine(instructions), criteria: { true: yes, false: no } };
}

/** The verifier can't follow local ids, so an item is called by its name. */
export function nameOf(reference: string, { assets, events }: StagedWindow): string {
  // Assets are searched before events. A reference that the window doesn't hold, such as one to an
  // earlier window, is returned as it stands.
  const isIt = ({ localId }: { localId: string }) => localId === reference;
  return assets.find(isIt)?.change.name ?? events.find(isIt)?.change.title ?? reference;
}

/**
 * The first two questions ask for a fault, the others whether the asset is right. Evidence is
 * asked about only when there are quotes to judge.
 */
export function assetQuestions(ref: string, { change, quotes }: StagedAsset): Questions {
  // Names the same ref as the asset's entry in the state, which lets the verifier tell two assets
  // of one name apart.
  const item = `资产 ${ref}「${change.name}」`;
  return {
    unsupported: whether(
      `${item}的名称或描述里,有没有正文没有给出的信息(编造、添加,或从别处挪来)?`,
      "含有正文不支持的信息",
      "全部信息都来自正文",
    ),
    contradicted: whether(
      `${item}有没有把正文的意思说反(肯定与否定、方向、比较、结论)?`,
      "与正文相反",
      "没有说反",
    ),
    attribution: whether(
      `${item}的 assertedBy(是谁说的)和 stance(说话人的态度)与正文一致吗?`,
      "两项都正确",
      "至少一项有错",
    ),
    kind: whether(
      `把${item}归为 ${change.assetClass} 类的 ${change.kind},合适吗?`,
      "分类合适",
      "分类不合适",
    ),
    ...(quotes.length > 0 && {
      evidence: whether(
        `${item}所附的引文,放回正文里原来的位置读,真的支持这条资产吗?`,
        "引文支持这条资产",
        "引文不支持这条资产",
      ),
    }),
  };
}

/**
 * Needs the window because a relation holds only local ids, and the question must name both ends.
 */
export function edgeQuestions(
  ref: string,
  { change, quotes }: StagedEdge,
  window: StagedWindow,
): Questions {
  const { from, relation, to } = change;
  const item = `关系 ${ref}(「${nameOf(from, window)}」${relation}「${nameOf(to, window)}」)`;
  return {
    exists: whether(
      `正文真的说出了${item}吗?两者只是同时出现不算。`,
      "正文说出了这层关系",
      "正文没有说出这层关系",
    ),
    direction: whether(`${item}的方向(哪一端指向哪一端)对吗?`, "方向正确", "方向反了"),
    relation: whether(
      `${item}的类型 ${relation} 合适吗?仅仅相关或先后发生,不能说成支持、反驳或因果。`,
      "类型合适",
      "类型不合适",
    ),
    ...(quotes.length > 0 && {
      evidence: whether(
        `${item}所附的引文支持这条关系吗?`,
        "引文支持这条关系",
        "引文不支持这条关系",
      ),
    }),
  };
}

/**
 * Quotes aren't asked about here, though the event's entry in the state shows them. The time is
 * asked about only when one was recorded.
 */
export function eventQuestions(
  ref: string,
  { change }: StagedEvent,
  window: StagedWindow,
): Questions {
  const item = `事件 ${ref}「${change.title}」`;
  const names = change.participants.map((participant) => nameOf(participant, window));
  // An event without participants is still asked about, so that people who were left out can be
  // noticed.
  const recorded = names.length > 0 ? `记下的参与者是${names.join("、")}` : "没有记下参与者";
  return {
    happened: whether(
      `按正文,${item}真的发生了或真的决定了吗?把想法、假设或传闻当成事实的不算。`,
      "确实发生或决定了",
      "只是想法、假设或传闻",
    ),
    type: whether(`${item}的类型 ${change.eventType} 合适吗?`, "类型合适", "类型不合适"),
    participants: whether(
      `${item}${recorded}。这与正文一致吗(没有遗漏、多加或写错)?`,
      "与正文一致",
      "与正文不一致",
    ),
    ...(change.occurredAt && {
      time: whether(
        `${item}的时间 ${change.occurredAt} 在正文里有依据,而且不比正文更精确吗?`,
        "时间有依据",
        "时间没有依据或过于精确",
      ),
    }),
  };
}

/**
 * The completeness criteria run from worst to best, so their order carries the score. The
 * duplicate question also covers assets of earlier windows, which the state lists when there are
 * any.
 */
export const WINDOW_QUESTIONS: Questions = {
  completeness: {
    type: "score",
    instructions:
      "按抽取政策(不是每句话都要抽取),本段抽出的资产和事件包含了所有值得长期保留的内容吗?",
    criteria: [
      "严重遗漏:缺了几项核心内容",
      "明显遗漏:至少缺了一项独立而重要的内容",
      "基本完整:缺的只是次要、重复或不值得保留的细节",
    ],
  },
  duplicate: whether(
    "本段抽出的资产之间,或它们与前文已抽的资产之间,有没有两条说的是同一件事(换了说法、一条拆成两条、同一个对象用了两个名字)?",
    "有重复",
    "没有重复",
  ),
};

/**
 * Asked about the document as a whole, without its text: completeness can be judged only by
 * comparing the summaries with the asset list. Both yes-or-no dimensions here are in FAULTS.
 */
export const DOCUMENT_QUESTIONS: Questions = {
  duplicate: whether(
    "跨段来看,全部资产里有没有两条说的是同一件事(两段各抽了一次、换了名字、一条拆成两条)?",
    "有跨段的重复",
    "没有重复",
  ),
  contradiction: whether(
    "全部资产和事件里,有没有两条互相矛盾(一条说是,另一条说不是),而文档本身并不是在记录分歧?",
    "有矛盾",
    "没有矛盾",
  ),
  completeness: {
    type: "score",
    instructions:
      "只看各段摘要和资产清单(不看正文),按抽取政策,文档里有没有明显值得保留、却哪一段都没有抽出的内容?",
    criteria: [
      "严重遗漏:摘要里明显有几项核心内容不在清单里",
      "明显遗漏:清单至少缺了一项独立而重要的内容",
      "基本完整:清单涵盖了摘要里值得保留的内容",
    ],
  },
};
