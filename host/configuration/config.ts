import { loadEnvFile } from "node:process";
import { z } from "zod";

const flag = (standard: "0" | "1") => z.enum(["0", "1"]).default(standard);
const count = (standard: number) => z.coerce.number().int().positive().default(standard);

const schema = z.object({
  KESTRILON_ENV: z.enum(["local", "production"]).default("local"),
  /** Only reported; other programs set it too, so an unreadable one must not stop the start. */
  PORT: count(8787).catch(8787),
  /** "1": no environment files are read. */
  KESTRILON_LOCAL_MODE: flag("0"),
  KESTRILON_LOCAL_TOKEN: z.string().optional(),
  KESTRILON_EXTRACT_RETRY: flag("1"),
  KESTRILON_EXTRACT_GLEANING: flag("1"),
  KESTRILON_VERIFY_MODE: z.enum(["off", "shadow", "gate"]).default("gate"),
  KESTRILON_VERIFY_REWASH: z.coerce.number().int().min(0).default(1),
  KESTRILON_ASSISTANT_KNOWLEDGE: z.enum(["recallable", "candidate"]).default("recallable"),
  KESTRILON_EXTRACT_CONCURRENCY: z.coerce
    .number()
    .default(4)
    .transform((n) => n || 4),
  KESTRILON_INGEST_CONCURRENCY: count(3),
  KESTRILON_EXTRACT_MAX_TOKENS: count(16000),
  KESTRILON_EXTRACT_WINDOW_CHARS: count(12000),
  KESTRILON_EXTRACT_TABLE_ROWS: count(50),
  KESTRILON_DB_DIR: z.string().default(".data/db"),
  KESTRILON_DB_PATH: z.string().optional(),
  KESTRILON_BLOB_DIR: z.string().default(".data/blobs"),
  KESTRILON_PDFJS_ASSETS_DIR: z.string().optional(),
  KESTRILON_CHUNK_SOFT_LIMIT: count(1200),
  DATA_DIR: z.string().default(".data"),
});

export type Config = Readonly<z.infer<typeof schema>>;
type Values = Partial<Record<keyof Config, string>>;

let current: Config | undefined;

/** Fills gaps of the process environment from the files of a developer's working folder. */
function readEnvironmentFiles(): void {
  const first = process.env.NODE_ENV === "production" ? ".env.production" : ".env.local";
  for (const file of [first, ".env"]) {
    try {
      loadEnvFile(file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    }
  }
}

/**
 * Reads the environment anew; every holder of `config` sees the new settings. `values` go before the
 * environment and hold until the next call: this is how the launch token arrives, which child
 * processes must not inherit. An invalid value throws and leaves `config` as it was.
 */
export function reloadConfig(values: Values = {}): Config {
  if (!current) {
    const localMode = values.KESTRILON_LOCAL_MODE ?? process.env.KESTRILON_LOCAL_MODE;
    if (localMode !== "1" || process.env.KESTRILON_DOTENV === "1") readEnvironmentFiles();
  }
  current = schema.parse({ ...process.env, ...values });
  return config;
}

/** The settings of the library side, read on first use. Read a key when you need it, keep no copy. */
export const config = Object.defineProperties(
  {},
  Object.fromEntries(
    Object.keys(schema.shape).map((key) => [
      key,
      { enumerable: true, get: () => (current ?? (reloadConfig(), current!))[key as keyof Config] },
    ]),
  ),
) as Config;
