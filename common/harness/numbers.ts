import { z } from "zod";

/** A whole number from 0 upward: sizes, counts, generations. */
export const Count = z.int().nonnegative();

/** A whole number from 1 upward: positions in a log, attempts, token limits. */
export const PositiveInt = z.int().positive();
