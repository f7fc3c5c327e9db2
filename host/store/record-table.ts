import { fromBool, parseJson, toBool, toJson } from "./columns.ts";
import type { SqlInput, SqlRow, SqlValue } from "./driver.ts";

/** How one field of a record is kept in its column. */
export type ColumnForm<T> = {
  /** The column's name, where it is not the field's name in snake_case. */
  column?: string;
  read(stored: SqlValue): T;
  write(value: T | undefined): SqlInput;
};

/** The value stands in its column as it is; absent is null. */
export const plain = "plain";

export const flag: ColumnForm<boolean> = { read: toBool, write: fromBool };

/** A JSON column; an absent value and damaged text both count as the fallback. */
export function json<T>(fallback: T, column?: string): ColumnForm<T> {
  return {
    ...(column && { column }),
    read: (stored) => parseJson(stored, structuredClone(fallback)),
    write: (value) => toJson(value === undefined ? fallback : value),
  };
}

/** A plain column whose absent value is written as `value`. */
export function orElse<T extends SqlValue>(value: T): ColumnForm<T> {
  return { read: (stored) => stored as T, write: (given) => (given === undefined ? value : given) };
}

type Forms<R> = { [Field in keyof R]-?: typeof plain | ColumnForm<R[Field]> };

/** The way between the rows of one table and the records of its store. */
export type RecordTable<R, Input = R> = {
  /** `INSERT` of every column; its parameters are those of `toParameters`. */
  readonly insertSql: string;
  /** The same, but an existing row is overwritten, except for its key and the fields to keep. */
  upsertSql(keep: readonly (keyof R)[]): string;
  columnOf(field: keyof R): string;
  toParameters(record: Input): SqlInput[];
  toRecord(row: SqlRow): R;
};

/** `Input` is what callers may hand in, when that leaves out fields which the forms fill. */
export function recordTable<R extends object, Input extends Partial<R> = R>(
  table: string,
  key: keyof R & string,
  forms: Forms<R>,
): RecordTable<R, Input> {
  const columns = Object.entries<typeof plain | ColumnForm<never>>(forms).map(([field, form]) => {
    const special = form === plain ? undefined : (form as ColumnForm<unknown>);
    return { field, column: special?.column ?? snakeCase(field), form: special };
  });
  const columnOf = (field: keyof R) => columns.find((each) => each.field === field)!.column;
  const names = columns.map((each) => each.column).join(", ");
  const insertSql = `INSERT INTO ${table} (${names}) VALUES (${columns.map(() => "?").join(", ")})`;
  return {
    insertSql,
    upsertSql(keep) {
      const overwritten = columns
        .filter(({ field }) => field !== key && !keep.includes(field as keyof R))
        .map(({ column }) => `${column} = excluded.${column}`);
      return `${insertSql} ON CONFLICT (${columnOf(key)}) DO UPDATE SET ${overwritten.join(", ")}`;
    },
    columnOf,
    toParameters: (record) =>
      columns.map(({ field, form }) => {
        const value = record[field as keyof Input];
        return form ? form.write(value) : (value as SqlInput);
      }),
    toRecord(row) {
      const record: Record<string, unknown> = {};
      for (const { field, column, form } of columns) {
        const stored = row[column]!;
        record[field] = form ? form.read(stored) : stored;
      }
      return record as R;
    },
  };
}

function snakeCase(field: string): string {
  return field.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}
