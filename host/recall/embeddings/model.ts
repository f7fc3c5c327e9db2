// One public multilingual model for every sentence of the library, so that all vectors can be compared.

export const EMBEDDING_MODEL_ID = "sentence-transformers/paraphrase-multilingual-MiniLM-L12-v2";
/** The revision of the model's files, and the name of the folder that holds them. */
export const EMBEDDING_MODEL_REVISION = "e8f8c211226b894fcb81acc59f3b34ba3efd5f42";
const EMBEDDING_MODEL_VARIANT = "qint8-arm64-mean-pooling-128";
/** Stamped on every stored vector: another one means that it must be computed again. */
export const EMBEDDING_REVISION = `${EMBEDDING_MODEL_REVISION}:${EMBEDDING_MODEL_VARIANT}`;
export const EMBEDDING_DIMENSIONS = 384;

/** One of the public files that the model consists of. */
export type ModelFile = {
  name: string;
  size: number;
  digest: string;
  /** A git blob id covers the size too; it is all that the hub tells of small files. */
  digestOf: "content" | "git blob";
  /** Where it can be had, each to be asked when those before it have failed. */
  urls: string[];
};

const FILES = [
  {
    name: "model.onnx",
    path: "onnx/model_qint8_arm64.onnx",
    mirrorRevision: "3d26be06a662164d54f7ffe720321c69d67b3766",
    size: 118_412_398,
    digest: "783fea82d71a58179b830a4dbd2d58447e640609e98eedf9ffa12622d375a672",
    digestOf: "content",
  },
  {
    name: "tokenizer.json",
    path: "tokenizer.json",
    mirrorRevision: "3d26be06a662164d54f7ffe720321c69d67b3766",
    size: 9_081_518,
    digest: "2c3387be76557bd40970cec13153b3bbf80407865484b209e655e5e4729076b8",
    digestOf: "content",
  },
  {
    name: "tokenizer_config.json",
    path: "tokenizer_config.json",
    mirrorRevision: "5f5b1cee6aeb8bd07d715a425dbe588f6c29d7df",
    size: 526,
    digest: "3c1b565ae10a15a1d0c31096f834af2fd9359e91",
    digestOf: "git blob",
  },
] as const;

let lent: ModelFile[] | null = null;

/** Puts another model of the same width in its place, as tests do; null takes it back. */
export function setModelFiles(files: ModelFile[] | null): void {
  lent = files;
}

/**
 * The files of the model at the hub and at its mirror, since neither can be reached from everywhere. The
 * environment may name the mirror as the first to be asked, or another address in place of both.
 */
export function modelFiles(): ModelFile[] {
  if (lent) return lent;
  const { KESTRILON_EMBEDDING_SOURCE: first, KESTRILON_EMBEDDING_HUB: other } = process.env;
  return FILES.map(({ path, mirrorRevision, ...file }) => {
    const query = new URLSearchParams({ Revision: mirrorRevision, FilePath: path });
    const urls = [
      `${other || "https://huggingface.co"}/${EMBEDDING_MODEL_ID}/resolve/${EMBEDDING_MODEL_REVISION}/${path}`,
      `${other || "https://modelscope.cn"}/api/v1/models/${EMBEDDING_MODEL_ID}/repo?${query.toString()}`,
    ];
    return { ...file, urls: first === "modelscope" ? urls.toReversed() : urls };
  });
}
