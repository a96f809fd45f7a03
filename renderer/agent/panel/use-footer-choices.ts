import { useState } from 'react';
import { type FooterSelection, footerSelection, modelOptions } from '../composer-footer/footer-selection.js';
import type { AgentWorkspaceProps } from './agent-workspace-props.js';

export type PanelMenu = 'sessions' | 'mode' | 'model';

export interface FooterChoices {
  selection: FooterSelection;
  select(selection: FooterSelection): void;
  /** One menu at a time. */
  openMenu?: PanelMenu;
  setOpenMenu(menu?: PanelMenu): void;
  /** Changes with everything that may change what the conversation can use. */
  key: string;
}

/** Model and menus begin anew whenever the conversation or what it can use is another. */
export function useFooterChoices(
  { session, providers }: Pick<AgentWorkspaceProps, 'session' | 'providers'>,
  drafting: boolean,
): FooterChoices {
  const { id, modelId, thinkingLevel, runs } = session;
  const models = modelOptions(providers).map((option) => [option.id, option.thinking]);
  const key = JSON.stringify([
    id,
    drafting,
    modelId,
    thinkingLevel,
    runs.at(-1)?.status,
    models,
    providers.tovin.model,
  ]);
  const [state, setState] = useState<{ key: string; selection: FooterSelection; openMenu?: PanelMenu }>(() => ({
    key,
    selection: footerSelection(session, providers),
  }));
  const current = state.key === key ? state : { key, selection: footerSelection(session, providers) };
  if (current !== state) setState(current);
  return {
    ...current,
    select: (selection) => setState((now) => ({ key: now.key, selection })),
    setOpenMenu: (openMenu) => setState((now) => ({ ...now, openMenu })),
  };
}
