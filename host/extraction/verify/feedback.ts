// Tells the model, and in the end the user, which items the verifier keeps back.
import { messages } from "#language";
import type { StagedWindow } from "#publishing";
import { pipelineMessages } from "#records";
import { oneLine } from "#text";
import type { Blocking } from "./summaries.ts";

const DIM_ADVICE: Record<string, string> = {
  unsupported: "名称或描述里有正文没说的内容;只保留正文支持的,不补全,不推断",
  contradicted: "把正文的意思说反了;核对肯定与否定、方向、比较和结论",
  attribution:
    "归属(assertedBy、assertedName)或 stance 不对;按正文里真正是谁说的、持什么态度重新标注",
  evidence: "所附引文不支持这一条;换成真正支持它的那句话,逐字复制,没有就删掉这一条",
  happened: "按正文,这件事没有真的发生或决定,只是想法、假设或传闻;不是事实的不要记成事件",
};

const percentOf = ({ risk }: Blocking) => Math.round(risk * 100);

/** The item that a risk is about; without a name where the window doesn't have it. */
function itemOf(found: Blocking, { assets, events }: StagedWindow) {
  if ("asset" in found) {
    const asset = assets.find(({ localId }) => localId === found.asset)?.change;
    return {
      id: found.asset,
      isEvent: false,
      name: asset && oneLine(asset.name),
      kind: asset?.kind,
    };
  }
  const event = events.find(({ localId }) => localId === found.event)?.change;
  return {
    id: found.event,
    isEvent: true,
    name: event && oneLine(event.title),
    kind: event?.eventType,
  };
}

/** Asks for a window once more; `redo` counts from 1. */
export function feedbackBlock(
  blocking: readonly Blocking[],
  staged: StagedWindow,
  redo: number,
): string {
  const byItem = Map.groupBy(blocking, (found) => itemOf(found, staged).id);
  const lines = [...byItem.values()].map((risks) => {
    const { id, isEvent, name, kind } = itemOf(risks[0]!, staged);
    const label = name ? `${isEvent ? "事件" : ""}「${name}」(${kind})` : oneLine(id);
    const advice = risks.map(
      (found) => `${DIM_ADVICE[found.dim]}(${found.dim} ${percentOf(found)}%)`,
    );
    return `- ${label}:${advice.join(";")}`;
  });
  // The model doesn't remember what it answered.
  const sound = [
    ...staged.assets.map(({ localId, change }) => [localId, `${change.name}(${change.kind})`]),
    ...staged.events.map(({ localId, change }) => [
      localId,
      `${change.title}(${change.eventType})`,
    ]),
  ].flatMap(([id = "", label = ""]) => (byItem.has(id) ? [] : oneLine(label)));
  return [
    `【验证反馈】语义验证在本段上一次的结果里发现了下列高风险条目(第 ${redo} 次重洗)。请把整段重新整理一遍,改正的条目尽量沿用原来的名字:`,
    ...lines,
    sound.length > 0 && `上一次的其余条目:${sound.join("、")}`,
    "其余条目都没有问题,必须和上一次完全一样:名字不变,不合并,也不要为了保险而删掉。上面没有提到的内容不要新增;summary 仍然只概括本段。",
  ]
    .filter(Boolean)
    .join("\n");
}

/** The same risks for the user, one text each. */
export function blockingItems(blocking: readonly Blocking[], staged: StagedWindow): string[] {
  const { blockingItem, eventLabel } = messages(pipelineMessages);
  return blocking.map((found) => {
    const { id, isEvent, name = id } = itemOf(found, staged);
    return blockingItem(isEvent ? eventLabel(name) : name, found.dim, percentOf(found));
  });
}
