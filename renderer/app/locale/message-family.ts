/** Messages of one or more families. Each key holds both texts, so that neither language can be forgotten. */
export type MessageFamily = Readonly<Record<string, readonly [zhCN: string, enUS: string]>>;
