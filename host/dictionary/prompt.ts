import type { NodeRecord, SqliteStoreImpl, TagUsage } from "#store";
import { oneLine, shorten, uniqueNames } from "#text";
import type { Batch } from "./batch.ts";
import { mergeCandidates, type TermGroup } from "./term-groups.ts";

const MAX_TARGETS = 5;
const MAX_MEANINGS = 6;
const MAX_RECORDS = 3;
const EXAMPLE_CAP = 80;
const MAX_CONFIRMED = 200;
const MAX_ENTITIES = 300;
/** So many nodes are read to find that many different entities. */
const MAX_ENTITY_NODES = 3000;
const MAX_BATCH_TAGS = 120;
const MAX_KNOWN_TAGS = 150;

type Nodes = ReadonlyMap<string, NodeRecord>;

/** A job's words and tags, with all that the library knows already. */
export function consolidationPrompt(store: SqliteStoreImpl, batch: Batch): string {
  const { groups } = batch;
  const confirmed = store.dictionary.listConfirmed(MAX_CONFIRMED);
  const entries = [...groups.flatMap(({ rows }) => rows), ...confirmed];
  const nodes = store.graph.getNodes(
    entries.flatMap(({ targetNodeId, candidates }) =>
      [targetNodeId, ...candidates.map(({ nodeId }) => nodeId)].filter((id) => id !== null),
    ),
  );
  const words = confirmed.map(({ term, aliases, targetNodeId }) => {
    const others = aliases.length > 0 ? `(也写作:${aliases.join("、")})` : "";
    const meaning = targetNodeId ? (nodes.get(targetNodeId)?.name ?? targetNodeId) : "(手填)";
    return oneLine(`- ${term}${others} → ${meaning}`);
  });
  const entities = distinctEntities(store);
  return [
    section(
      "【本批候选】",
      groups.map((group) => groupLines(store, nodes, group)).join("\n"),
      "(无)",
    ),
    section("【已确认词典】", words.join("\n")),
    section("【图谱已有实体】", entities.length > 0 ? JSON.stringify(entities) : ""),
    section(
      "【本批标签(这批文件挂上的;括号里是全库有几篇在用)】",
      tagLine(batch.tags, MAX_BATCH_TAGS),
      "(无)",
    ),
    section(
      "【库里已有标签(按使用次数;本批标签能并进这里的就并)】",
      tagLine(batch.otherTags, MAX_KNOWN_TAGS),
    ),
  ].join("\n\n");
}

/** Every record makes a node of its own for a name that the user has not confirmed; the model needs one. */
function distinctEntities(store: SqliteStoreImpl) {
  const nodes = store.graph.listEntityNames(MAX_ENTITY_NODES);
  const alike = Map.groupBy(nodes, ({ name, kind }) => `${kind} ${name}`);
  return [...alike.values()].slice(0, MAX_ENTITIES).map((same) => ({
    name: same[0]!.name,
    kind: same[0]!.kind,
    aliases: uniqueNames(same.flatMap(({ aliases }) => aliases)).slice(0, 3),
  }));
}

function section(title: string, text: string, none = "(空)"): string {
  return `${title}\n${text || none}`;
}

function tagLine(tags: readonly TagUsage[], max: number): string {
  const labels = tags.slice(0, max).map(({ name, sourceCount }) => `${name}(${sourceCount})`);
  return oneLine(labels.join("、"));
}

function groupLines(store: SqliteStoreImpl, nodes: Nodes, { term, entryType, rows }: TermGroup) {
  const nameOf = (id: string | null) => (id === null ? undefined : nodes.get(id)?.name);
  const scopes = uniqueNames(rows.map(({ scopeDomain }) => scopeDomain));
  const targets = uniqueNames(rows.map(({ targetNodeId }) => nameOf(targetNodeId)));
  const meanings = uniqueNames(
    rows.flatMap(({ candidates }) => candidates.map((one) => nameOf(one.nodeId) ?? one.label)),
  );
  const example = uniqueNames(rows.map(({ exampleSpan }) => exampleSpan))[0];
  const records = recordNames(store, rows);
  const line = [
    `- ${oneLine(term)}(${entryType};提了 ${rows.length} 次${records && `,来自 ${records}`})`,
    scopes.length > 0 && `范围:${scopes.join(" / ")}`,
    `候选目标:${targets.slice(0, MAX_TARGETS).join(" / ") || "无"}`,
    meanings.length > 0 && `可能是:${meanings.slice(0, MAX_MEANINGS).join(" / ")}`,
    example && `原文:「${shorten(example, EXAMPLE_CAP, "…")}」`,
  ];
  const details = mergeCandidates(rows)
    .slice(0, MAX_MEANINGS)
    .map(({ label, nodeId, reason }) => {
      const node = nodeId ? nodes.get(nodeId) : undefined;
      return {
        name: node?.name ?? label,
        nodeType: node ? `${node.assetClass}/${node.kind}` : null,
        reason: shorten(reason, EXAMPLE_CAP, "…"),
      };
    });
  const basis = details.length > 0 ? `\n  候选节点与依据:${JSON.stringify(details)}` : "";
  return line.filter(Boolean).join(";") + basis;
}

function recordNames(store: SqliteStoreImpl, rows: TermGroup["rows"]): string {
  const sourceIds = rows.flatMap(({ confirmedFrom }) => confirmedFrom ?? []);
  const sources = store.sources.getMany(sourceIds);
  const names = sourceIds.map((sourceId) => {
    const source = sources.get(sourceId);
    return source?.originalFilename ?? source?.generatedTitle;
  });
  return uniqueNames(names).slice(0, MAX_RECORDS).join("、");
}
