import { useState } from 'react';
import { useActiveSession, useProviders } from '../../app/replica/use-workspace.js';
import { type FooterSelection, footerSelection, modelOptions } from '../composer-footer/footer-selection.js';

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
export function useFooterChoices(drafting: boolean): FooterChoices {
  const providers = useProviders();
  const session = useActiveSession(({ id, modelId, thinkingLevel, runs }) => ({
    id,
    modelId,
    thinkingLevel,
    // The newest run stands first.
    runStatus: runs[0]?.status,
  }));
  const models = modelOptions(providers).map((option) => [option.id, option.thinking]);
  const key = JSON.stringify([drafting, session, models, providers.tovin.model]);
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
