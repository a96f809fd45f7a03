/*
 * Holds the texts for failures in Chinese and English, with the few for the error screen and for
 * failed operations of the window. `agentErrorCopy` puts its keys together from a category, a
 * source or a code, so searching for a whole key may find no place that uses it, though it is in
 * use. Category entries are what a failure falls back to; `agentError.detail` entries replace them
 * for a single code. The object is also read at run time: whether a title key exists here decides
 * which title is shown.
 */
import type { MessageFamily } from '../locale/message-family.js';

/**
 * Each pair holds Chinese first, then English, and a placeholder such as `{{path}}` needs the same
 * name in both. A detail needs message and guidance; its title may be absent, and adding one
 * replaces the category's title: `image_unreadable` has none, `command_failed` has one. An empty
 * pair means that no guidance is shown, so it must stay rather than be deleted. Limits such as 50
 * MB, 100 files or 2,000 cards are plain text here and must be changed by hand, in both languages,
 * when the limit changes. `as const` keeps the literal keys for `isErrorMessage`, while
 * `satisfies` checks the shape without widening them.
 */
export const errorMessages = {
  'agentError.auth_required.title': ['登录已过期', 'Your sign-in expired'],
  'agentError.auth_required.message': [
    'Ambrel 需要重新确认你的登录状态。',
    'Ambrel needs to confirm your sign-in again.',
  ],
  'agentError.auth_required.guidance': ['重新登录后重试', 'Sign in again and retry'],
  'agentError.quota_exhausted.title': ['算力点不足', 'Not enough available balance'],
  'agentError.quota_exhausted.message': ['这个任务需要更多算力点。', 'This task needs more available balance.'],
  'agentError.quota_exhausted.guidance': ['查看剩余算力点后重试', 'Check your account balance and retry'],
  'agentError.rate_limited.title': ['请求过于频繁', 'Requests are coming in too fast'],
  'agentError.rate_limited.message': [
    '服务限制了短时间内的请求数量。',
    'The service is limiting how many requests arrive in a short period.',
  ],
  'agentError.rate_limited.guidance': ['稍等片刻后重试', 'Wait a moment and retry'],
  'agentError.invalid_input.title': ['内容需要调整', 'The content needs a change'],
  'agentError.invalid_input.message': [
    '无法处理当前的输入或操作参数。',
    'The current input or operation parameters cannot be processed.',
  ],
  'agentError.invalid_input.guidance': ['检查内容后重新发送', 'Review the content and send it again'],
  'agentError.input_too_long.title': ['内容过长', 'Content too long'],
  'agentError.input_too_long.message': [
    '这个对话或输入太长，无法一次处理。',
    'This conversation or input is too long to process at once.',
  ],
  'agentError.input_too_long.guidance': ['缩短内容，或开始新对话', 'Shorten the content or start a new conversation'],
  'agentError.prerequisite_missing.title': ['需要本地资源', 'A local resource is required'],
  'agentError.prerequisite_missing.message': [
    '这个操作依赖尚未下载或安装的本地资源。',
    'This operation depends on a local resource that is not downloaded or installed yet.',
  ],
  'agentError.prerequisite_missing.guidance': ['下载所需资源后重试', 'Download the required resource, then retry'],
  'agentError.not_found.title': ['找不到文件或路径', 'File or path not found'],
  'agentError.not_found.message': [
    '请求的文件或路径不存在，或已不可用。',
    'The requested file or path does not exist or is no longer available.',
  ],
  'agentError.not_found.guidance': ['使用相关工具返回的当前路径', 'Use a current path returned by the relevant tool'],
  'agentError.target_not_found.title': ['找不到页面元素', 'Page element not found'],
  'agentError.target_not_found.message': [
    '当前页面上没有元素符合请求的目标。',
    'No element on the current page matched the requested target.',
  ],
  'agentError.target_not_found.guidance': [
    'Agent 可以重新查看页面，换一种方式定位',
    'The Agent can inspect the page again and use a different locator',
  ],
  'agentError.result_unavailable.title': ['无法保存工具结果', 'Tool result could not be saved'],
  'agentError.result_unavailable.message': [
    '操作可能已经完成，但结果没有通过安全存储检查。',
    'The action may have completed, but its result did not pass the safe-storage check.',
  ],
  'agentError.result_unavailable.guidance': [
    '重复操作前，先查看当前页面状态',
    'Check the current page state before repeating the action',
  ],
  'agentError.runtime_conflict.title': ['运行状态冲突', 'Runtime state conflict'],
  'agentError.runtime_conflict.message': [
    '在当前运行状态下，工具无法安全提交结果。',
    'The tool could not safely commit its result in the current runtime state.',
  ],
  'agentError.runtime_conflict.guidance': [
    'Agent 可以查看当前状态后重试',
    'The Agent can inspect the current state and retry',
  ],
  'agentError.permission_denied.title': ['操作受限', 'This operation is restricted'],
  'agentError.permission_denied.message': [
    '这个操作缺少所需权限，或被安全策略阻止。',
    'This operation lacks the required permission, or a security policy blocked it.',
  ],
  'agentError.permission_denied.guidance': [
    '调整操作，或检查权限设置',
    'Adjust the operation or review the permission settings',
  ],
  'agentError.network_unavailable.title': ['连接中断', 'Connection interrupted'],
  'agentError.network_unavailable.message': ['暂时无法连接模型服务。', 'We couldn’t reach the model service.'],
  'agentError.network_unavailable.guidance': ['请稍后再试', 'Please try again in a moment'],
  'agentError.timeout.title': ['任务达到时间上限', 'The task reached its time limit'],
  'agentError.timeout.message': [
    '这次运行或其中的某项服务超过了允许的执行时间。',
    'The run or one of its services exceeded the allowed execution time.',
  ],
  'agentError.timeout.guidance': [
    '继续或重试前，先查看已完成的结果',
    'Review completed results before resuming or retrying',
  ],
  'agentError.provider_unavailable.title': ['服务不可用', 'Service unavailable'],
  'agentError.provider_unavailable.message': [
    '所需的服务正忙，或正在恢复。',
    'The required service is busy or recovering.',
  ],
  'agentError.provider_unavailable.guidance': ['稍后重试', 'Retry later'],
  'agentError.output_limit.title': ['结果过大', 'Result too large'],
  'agentError.output_limit.message': [
    '生成的结果太大，无法完整返回。',
    'The generated result is too large to return in full.',
  ],
  'agentError.output_limit.guidance': ['缩小任务范围后重试', 'Narrow the task and retry'],
  'agentError.submission_unknown.title': ['任务状态待确认', 'The task state needs confirming'],
  'agentError.submission_unknown.message': [
    '请求可能已经提交，但暂时无法确认最终结果。',
    'The request may already have been submitted, but the final result cannot be confirmed yet.',
  ],
  'agentError.submission_unknown.guidance': [
    '可以重试。如果上一次请求其实已送达，可能也会计费',
    'Try again. If the first order did arrive, it may be charged as well',
  ],
  'agentError.cancelled.title': ['操作已停止', 'Operation stopped'],
  'agentError.cancelled.message': ['这次运行已停止，不会继续。', 'This run stopped and will not continue.'],
  'agentError.cancelled.guidance': ['', ''],
  'agentError.unknown.title': ['没有完成', 'This did not finish'],
  'agentError.unknown.message': ['处理时遇到了临时问题。', 'A temporary problem came up while processing.'],
  'agentError.unknown.guidance': [
    '请重试；如果持续出现，请开始新对话',
    'Retry; if it persists, start a new conversation',
  ],
  'agentError.unknown.tool.title': ['工具尝试失败', 'Tool attempt failed'],
  'agentError.unknown.tool.message': ['工具没能完成这个操作。', 'The tool could not complete this operation.'],
  'agentError.unknown.tool.guidance': ['检查当前状态或输入后重试', 'Check the current state or input, then try again'],
  'agentError.unknown.system.title': ['运行没有完成', 'The run did not finish'],
  'agentError.unknown.system.message': [
    '运行时遇到了无法识别的错误。',
    'An unrecognized error came up during the run.',
  ],
  'agentError.unknown.system.guidance': ['检查运行状态后重试', 'Check the runtime state and retry'],
  'agentError.detail.agent_node_run_active.message': [
    '这个节点已有任务正在运行或等待确认。',
    'This Node already has a task running or waiting for confirmation.',
  ],
  'agentError.detail.agent_node_run_active.guidance': [
    '继续、确认或停止当前的节点任务，然后重试。',
    'Continue, confirm, or stop the current Node task, then try again.',
  ],
  'agentError.detail.command_failed.title': ['命令失败', 'The command failed'],
  'agentError.detail.command_failed.message': ['程序报告了失败。', 'The program has reported a failure.'],
  'agentError.detail.command_failed.guidance': ['原因见下方输出', 'Its output says why'],
  'agentError.detail.music_package_missing.title': ['音乐包尚未下载', 'The music package is not downloaded yet'],
  'agentError.detail.music_package_missing.message': [
    '配乐来自音乐包，这台电脑上还没有。',
    'Music comes from a package that is not on this computer yet.',
  ],
  'agentError.detail.music_package_missing.guidance': [
    '请在设置中下载音乐包，然后重试',
    'Download it in the settings, then try again',
  ],
  'agentError.detail.music_package_missing.action': ['打开音乐包设置', 'Open the settings of the music package'],
  'agentError.detail.agent_runtime_exited.title': ['后台进程意外停止', 'The background process stopped'],
  'agentError.detail.agent_runtime_exited.message': [
    '应用的后台进程意外停止，现在会自动重新启动。已完成的内容不会丢失。',
    'The application’s background process stopped unexpectedly and is starting again. What was finished is kept.',
  ],
  'agentError.detail.agent_runtime_exited.guidance': [
    '稍等片刻，然后继续任务或重试',
    'Wait a moment, then resume the task or try again',
  ],
  'agentError.detail.agent_runtime_restart_paused.title': ['后台进程多次停止', 'The background process keeps stopping'],
  'agentError.detail.agent_runtime_restart_paused.message': [
    '应用的后台进程接连停止，因此暂停片刻后才会重新启动。已完成的内容不会丢失。',
    'The application’s background process stopped several times in a row, so it pauses before it starts again. What was finished is kept.',
  ],
  'agentError.detail.agent_runtime_restart_paused.guidance': [
    '请在半分钟后重试；如果持续出现，请重启应用',
    'Try again in half a minute; if it persists, restart the application',
  ],
  'agentError.detail.agent_run_interrupted.title': ['任务被中断', 'The task was interrupted'],
  'agentError.detail.agent_run_interrupted.message': [
    '应用在任务进行时停止，这个任务无法从中断处继续。',
    'The application stopped in the middle of this task, which cannot go on from there.',
  ],
  'agentError.detail.agent_run_interrupted.guidance': [
    '先查看已完成的内容，然后重新发送请求',
    'Check what was finished, then send your request again',
  ],
  'agentError.detail.image_result_too_large.message': [
    '新图片会超过 50 MB。请改用 JPEG 或 WebP 格式，或缩小尺寸。',
    'The new picture would be larger than 50 MB. Choose JPEG or WebP, or a smaller size.',
  ],
  'agentError.detail.image_result_too_large.guidance': [
    '更换格式或尺寸后重试',
    'Change format or size, then try again',
  ],
  'agentError.detail.image_unreadable.message': [
    '这张图片的文件已损坏，无法处理。图片没有改变。',
    'The file of this picture is damaged, so it cannot be changed. The picture is as it was.',
  ],
  'agentError.detail.image_unreadable.guidance': [
    '请重新导入图片，或使用其他图片',
    'Import the picture again, or take another one',
  ],
  'agentError.detail.storage_full.title': ['没有保存', 'Not saved'],
  'agentError.detail.storage_full.message': [
    '磁盘已满。请先腾出空间，然后重试。',
    'The disk is full. Free some space, then try again.',
  ],
  'agentError.detail.storage_full.guidance': ['', ''],
  'agentError.detail.storage_read_only.title': ['没有保存', 'Not saved'],
  'agentError.detail.storage_read_only.message': [
    '这里的目录或磁盘是只读的。请先允许写入，然后重试。',
    'The folder or its drive is read-only. Allow Ambrel to write there, then try again.',
  ],
  'agentError.detail.storage_read_only.guidance': ['', ''],
  'agentError.detail.project_folder_unavailable.title': ['找不到项目目录', 'The Project folder is away'],
  'agentError.detail.project_folder_unavailable.message': [
    '找不到这个项目的目录。它可能已被移动，或所在磁盘未连接。如果它已在别处，在“新建项目”中选择它，项目会完整回来。',
    'The folder of this Project cannot be found. It may have been moved, or its drive is not connected. If it lies elsewhere by now, choose it under “New Project”: everything is there again.',
  ],
  'agentError.detail.project_folder_unavailable.guidance': [
    '把目录放回原处或连接磁盘，然后重试',
    'Put the folder back or connect its drive, then try again',
  ],
  'agentError.detail.project_folder_holds_projects.message': [
    '这个目录中还有其他项目：{{projects}}。请先移除它们，或保留目录、仅从 Ambrel 移除。',
    'Other Projects lie in this folder: {{projects}}. Remove them first, or keep the folder and only remove this Project from Ambrel.',
  ],
  'agentError.detail.project_folder_holds_projects.guidance': ['目录没有被移动', 'The folder was not moved'],
  'agentError.detail.system_program_missing.message': [
    '这台电脑上缺少程序 {{program}}。没有任何改动。',
    'The program {{program}} is missing on this computer. Nothing has changed.',
  ],
  'agentError.detail.system_program_missing.guidance': ['安装这个程序，然后重试', 'Install it, then try again'],
  'agentError.detail.project_folder_not_trashed.message': [
    '无法将这个目录移到废纸篓。请仅从 Ambrel 移除项目，再自行删除目录。',
    'This folder cannot go to the trash. Remove only the Project from Ambrel, and delete the folder yourself.',
  ],
  'agentError.detail.project_folder_not_trashed.guidance': [
    '项目和目录都没有改变',
    'The Project and its folder have not changed',
  ],
  'agentError.detail.project_folder_linked.message': [
    '项目目录中的“{{path}}”是一个链接，可能指向别处，因此没有打开。没有任何改动。',
    '“{{path}}” in the Project folder is a link, which could lead anywhere, so it is not followed. Nothing has changed.',
  ],
  'agentError.detail.project_folder_linked.guidance': [
    '把链接所指的文件或目录本身放到这个位置，然后重试',
    'Put the file or folder that the link leads to in its place, and try again',
  ],
  'agentError.detail.project_folder_unreadable.message': [
    '这个目录中的项目已损坏、不完整，或来自更新版本的 Ambrel，因此没有打开。目录没有改变。',
    'The Project in this folder is damaged, incomplete or from a newer version of Ambrel, so it was not opened. The folder has not changed.',
  ],
  'agentError.detail.project_folder_unreadable.guidance': [
    '重新复制该目录，或选择其他目录',
    'Copy the folder anew, or choose another one',
  ],
  'agentError.detail.clipboard_empty.message': [
    '剪贴板中没有可以粘贴的节点、文件或图片。',
    'The clipboard holds no cards, files, or pictures that can be pasted.',
  ],
  'agentError.detail.clipboard_empty.guidance': ['先复制要粘贴的内容', 'Copy what you want to paste first'],
  'agentError.detail.clipboard_takes_no_files.message': [
    '在这个系统上，只有图片可以复制到其他程序。请改为保存文件。',
    'On this system only pictures can be copied to other programs. Save the file instead.',
  ],
  'agentError.detail.clipboard_takes_no_files.guidance': ['使用“另存为”', 'Use “Save as”'],
  'agentError.detail.clipboard_too_many_files.message': [
    '这些节点包含的文件太多，无法一次复制。一次最多可以复制 100 个文件。',
    'These cards hold too many files to be copied at once. The limit is 100 files.',
  ],
  'agentError.detail.clipboard_too_many_files.guidance': ['选择较少的节点', 'Select fewer cards'],
  'agentError.detail.import_without_files.message': [
    '这里没有可以导入的文件。文件夹是空的，或只包含链接。',
    'There are no files here to import. The folder is empty, or holds only links.',
  ],
  'agentError.detail.import_without_files.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.import_too_many_files.message': [
    '文件太多，因此没有导入任何内容。一次最多可以导入 1,000 个文件。',
    'These are too many files, so nothing was imported. The limit is 1,000 at once.',
  ],
  'agentError.detail.import_too_many_files.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.vevavi_file_unreadable.message': [
    '这个文件不包含画布、已损坏，或来自更新版本的 Ambrel，因此没有导入任何内容。',
    'This file holds no canvas, is damaged or comes from a newer version of Ambrel, so nothing was imported.',
  ],
  'agentError.detail.vevavi_file_unreadable.guidance': [
    '选择从 Ambrel 导出的画布文件',
    'Choose a file that was exported from a canvas',
  ],
  'agentError.detail.vevavi_file_too_large.message': [
    '这个文件太大，无法导入。一个画布文件最多可以有 10 MB、2,000 个节点和 5,000 个连接。',
    'This file is too large to be imported. It may have at most 10 MB, 2,000 cards and 5,000 connections.',
  ],
  'agentError.detail.vevavi_file_too_large.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.vevavi_clipboard_unreadable.message': [
    '剪贴板中的节点已损坏，因此没有粘贴任何内容。请重新复制它们。',
    'The cards in the clipboard are damaged, so nothing was pasted. Copy them again.',
  ],
  'agentError.detail.vevavi_clipboard_unreadable.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.vevavi_clipboard_replaced.message': [
    '这些节点是较早复制的，之后又复制了其他内容。请重新复制它们。',
    'These cards were copied earlier, and others have been copied since. Copy them again.',
  ],
  'agentError.detail.vevavi_clipboard_replaced.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.vevavi_clipboard_source_lost.message': [
    '复制的节点中有文件已被删除或无法读取，因此没有粘贴任何内容。',
    'Files of the copied cards have been deleted or cannot be read, so nothing was pasted.',
  ],
  'agentError.detail.vevavi_clipboard_source_lost.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.vevavi_dependency_cycle.message': [
    '这条连线会形成循环：节点最终会依赖它自己。',
    'This connection would close a circle, in which a card depends on itself.',
  ],
  'agentError.detail.vevavi_dependency_cycle.guidance': ['只沿一个方向连接节点', 'Connect cards in one direction only'],
  'agentError.detail.session_changed_meanwhile.message': [
    '操作完成前打开了其他对话或画布，因此没有任何改变。请重试。',
    'Another conversation or canvas was opened before this was finished, so nothing was changed. Try again.',
  ],
  'agentError.detail.session_changed_meanwhile.guidance': ['画布没有改变', 'The canvas has not changed'],
  'agentError.detail.project_folder_in_application_data.message': [
    'Ambrel 在这个目录中保存自己的数据。请为项目选择其他目录。',
    'Ambrel keeps its own data in this folder. Choose another folder for the Project.',
  ],
  'agentError.detail.project_folder_in_application_data.guidance': ['选择其他目录', 'Choose another folder'],
  'agentError.detail.project_folder_around_home.message': [
    '这个目录包含你的全部文件，项目中的 Agent 可以修改它们。请在其中选择或新建一个目录。',
    'This folder holds all your files, and agents may change whatever lies in a Project. Choose a folder in it, or make one.',
  ],
  'agentError.detail.project_folder_around_home.guidance': ['选择其中的一个目录', 'Choose a folder in it'],
  'agentError.detail.workspace_vevavi_rename_active_task.message': [
    '画布中有任务正在运行或等待你确认，无法重命名。',
    'This Vevavi cannot be renamed while a task in it is running or waiting for your answer.',
  ],
  'agentError.detail.workspace_vevavi_rename_active_task.guidance': [
    '回答它的问题，等待任务完成，或停止任务，然后重试。',
    'Answer its question, wait for the task to finish, or stop it, then try again.',
  ],
  'agentError.detail.deletion_active_task.message': [
    '其中有任务正在运行或等待你确认，无法删除。',
    'This cannot be deleted while a task in it is running or waiting for your answer.',
  ],
  'agentError.detail.deletion_active_task.guidance': [
    '回答它的问题，等待任务完成，或停止任务，然后重试。',
    'Answer its question, wait for the task to finish, or stop it, then try again.',
  ],
  'agentError.detail.conversation_model_not_found.title': [
    '这不是切换模型的命令',
    'This is not a model-switch command',
  ],
  'agentError.detail.conversation_model_not_found.message': [
    '“/model” 只用来切换 Agent 模型；“换一个女模特”是修改图片的请求。支持的模型：\n{{models}}',
    '“/model” only switches the Agent model; “use a different female model” is an image-editing request. Supported models:\n{{models}}',
  ],
  'agentError.detail.conversation_model_not_found.guidance': [
    '直接发送“换一个女模特”，不要加 “/model”；或输入 “/” 并选择 Fashion Model Replacement。切换模型时，请从上面的列表中复制模型 ID。',
    'Send “use a different female model” without “/model”, or type “/” and choose Fashion Model Replacement. Copy a model ID from the list above when switching models.',
  ],
  'agentError.detail.conversation_not_found.title': ['找不到对话', 'Conversation not found'],
  'agentError.detail.conversation_not_found.message': [
    '当前画布上没有唯一符合这个编号或标题的对话。',
    'No single conversation on this canvas has that number or title.',
  ],
  'agentError.detail.conversation_not_found.guidance': [
    '输入 /sessions 查看对话编号',
    'Enter /sessions to see the numbers of the conversations',
  ],
  'agentError.detail.agent_answer_empty.title': ['Agent 没有回答', 'The Agent gave no answer'],
  'agentError.detail.agent_answer_empty.message': [
    '模型两次结束任务都没有给出回答，因此无法确认任务是否完成。',
    'The model ended the task twice without an answer, so it is not certain that the task is done.',
  ],
  'agentError.detail.agent_answer_empty.guidance': [
    '查看已完成的内容，然后重试或更换模型。',
    'Check what has been done, then try again or choose another model.',
  ],
  'agentError.detail.agent_possible_loop.title': ['Agent 已停止', 'The Agent was stopped'],
  'agentError.detail.agent_possible_loop.message': [
    '任务的步骤过多，Agent 可能陷入了循环。',
    'The task took so many steps that the Agent may have been going round in circles.',
  ],
  'agentError.detail.agent_possible_loop.guidance': [
    '查看已完成的内容，然后把剩余部分作为新任务发送。',
    'Check what has been done, then send the rest as a new task.',
  ],
  'agentError.detail.conversation_task_active.title': ['Agent 还在工作', 'The Agent is still working'],
  'agentError.detail.conversation_task_active.message': [
    '这个对话中的任务还没有完成。',
    'A task in this conversation has not finished yet.',
  ],
  'agentError.detail.conversation_task_active.guidance': [
    '等待任务完成或停止任务，然后重试。',
    'Wait for the task to finish or stop it, then try again.',
  ],
  'agentError.detail.conversation_without_messages.title': ['还没有可以分支的内容', 'Nothing to branch from yet'],
  'agentError.detail.conversation_without_messages.message': [
    'Agent 在这个对话中还没有收到消息。',
    'The Agent has not heard anything in this conversation yet.',
  ],
  'agentError.detail.conversation_without_messages.guidance': [
    '先发送一条消息，再创建分支',
    'Send it a message first, then branch',
  ],
  'agentError.detail.ambrel_remote_recovery_required.message': [
    '远程任务已提交，但本地结果尚未完全恢复或送达。',
    'The remote task was submitted, but its local result has not been fully recovered or delivered.',
  ],
  'agentError.detail.ambrel_remote_recovery_required.guidance': [
    '请重试以恢复原任务的结果，不要重新开始生成。',
    'Retry to recover the original task result; do not start the generation again.',
  ],
  'agentError.detail.windows_appcontainer_unavailable.title': [
    'Windows 安全运行环境不可用',
    'Windows secure runtime is unavailable',
  ],
  'agentError.detail.windows_appcontainer_unavailable.message': [
    '本地安全运行环境无法启动，因此没有提交生成请求。',
    'The local secure runtime could not start, so the generation request was not submitted.',
  ],
  'agentError.detail.windows_appcontainer_unavailable.guidance': [
    '请确认 Windows Defender 防火墙正在运行，重启应用后重试',
    'Make sure Windows Defender Firewall is running, restart the app, and try again',
  ],
  'agentError.detail.ambrel_auth_required.title': ['重新登录 Ambrel', 'Sign in to Ambrel again'],
  'agentError.detail.ambrel_auth_required.message': [
    'Ambrel 无法验证当前账户的会话。',
    'Ambrel could not verify the current account session.',
  ],
  'agentError.detail.ambrel_auth_required.guidance': [
    '重新登录，然后重试这个任务',
    'Sign in again, then retry this task',
  ],
  'agentError.detail.ambrel_access_denied.title': ['无法使用这项 Ambrel 功能', 'This Ambrel feature is unavailable'],
  'agentError.detail.ambrel_access_denied.message': [
    '当前账户没有使用这项功能的权限。',
    'The current account does not have access to this feature.',
  ],
  'agentError.detail.ambrel_access_denied.guidance': [
    '选择可用的功能，或联系 Ambrel 支持',
    'Choose an available feature or contact Ambrel support',
  ],
  'agentError.detail.ambrel_api_key_disabled.title': ['Ambrel API 访问已停用', 'Ambrel API access is disabled'],
  'agentError.detail.ambrel_api_key_disabled.message': [
    '这个账户的 API 访问已被停用。',
    'API access for this account has been disabled.',
  ],
  'agentError.detail.ambrel_api_key_disabled.guidance': [
    '联系 Ambrel 支持检查账户',
    'Contact Ambrel support to review the account',
  ],
  'agentError.detail.ambrel_plan_expired.title': ['Ambrel 套餐已到期', 'Your Ambrel plan has expired'],
  'agentError.detail.ambrel_plan_expired.message': [
    '这个任务需要有效的 Ambrel 套餐。',
    'This task requires an active Ambrel plan.',
  ],
  'agentError.detail.ambrel_plan_expired.guidance': ['续订或更换套餐后重试', 'Renew or change your plan, then retry'],
  'agentError.detail.ambrel_plan_upgrade_required.title': [
    '这项功能需要更高的套餐',
    'This feature needs a higher plan',
  ],
  'agentError.detail.ambrel_plan_upgrade_required.message': [
    '当前的 Ambrel 套餐不包含这项功能。',
    'The current Ambrel plan does not include access to this feature.',
  ],
  'agentError.detail.ambrel_plan_upgrade_required.guidance': [
    '升级账户套餐，或选择已包含的功能',
    'Upgrade the account plan or choose an included feature',
  ],
  'agentError.detail.ambrel_balance_insufficient.title': ['算力点不足', 'Not enough power balance'],
  'agentError.detail.ambrel_balance_insufficient.message': [
    '当前账户的算力点不足以完成这个任务。',
    'The current account does not have enough power points for this task.',
  ],
  'agentError.detail.ambrel_balance_insufficient.guidance': [
    '充值算力点后重试',
    'Add power points or recharge, then retry',
  ],
  'agentError.detail.ambrel_subscription_required.title': ['需要付费订阅', 'A paid subscription is required'],
  'agentError.detail.ambrel_subscription_required.message': [
    '只有付费的 Ambrel 订阅可以使用这项功能。',
    'This feature is available only with a paid Ambrel subscription.',
  ],
  'agentError.detail.ambrel_subscription_required.guidance': [
    '订阅或升级套餐后重试',
    'Subscribe or upgrade your plan, then retry',
  ],
  'agentError.detail.ambrel_subscription_change_pending.title': ['订阅变更处理中', 'Subscription change is pending'],
  'agentError.detail.ambrel_subscription_change_pending.message': [
    '待处理的订阅变更完成后，才能使用这项功能。',
    'The pending subscription change must finish before this feature can be used.',
  ],
  'agentError.detail.ambrel_subscription_change_pending.guidance': [
    '完成待付款项或确认订阅，然后重试',
    'Complete the pending payment or subscription confirmation, then retry',
  ],
  'agentError.detail.ambrel_rate_limited.title': ['同时运行的 Ambrel 任务过多', 'Too many Ambrel tasks are running'],
  'agentError.detail.ambrel_rate_limited.message': [
    '账户或服务已达到当前的请求或并发上限。',
    'The account or service has reached its current request or concurrency limit.',
  ],
  'agentError.detail.ambrel_rate_limited.guidance': [
    '等待运行中的任务完成，再减少并发任务后重试',
    'Wait for running tasks to finish, then retry with fewer concurrent tasks',
  ],
  'agentError.detail.ambrel_request_timeout.title': ['Ambrel 请求超时', 'The Ambrel request timed out'],
  'agentError.detail.ambrel_request_timeout.message': [
    '服务没有在允许的时间内响应。',
    'The service did not respond within the allowed time.',
  ],
  'agentError.detail.ambrel_request_timeout.guidance': [
    '先检查是否已有结果，必要时重试',
    'Check whether a result already exists, then retry if needed',
  ],
  'agentError.detail.ambrel_request_restricted.title': [
    '这个 Ambrel 请求受到限制',
    'This Ambrel request is restricted',
  ],
  'agentError.detail.ambrel_request_restricted.message': [
    '由于账户或请求限制，服务拒绝了这个请求。',
    'The service rejected this request because of an account or request restriction.',
  ],
  'agentError.detail.ambrel_request_restricted.guidance': [
    '检查账户状态和请求；如果持续出现，请联系 Ambrel 支持',
    'Review the account state and request; contact Ambrel support if it continues',
  ],
  'agentError.detail.ambrel_result_gone.title': ['服务上已没有这个结果', 'The result no longer exists'],
  'agentError.detail.ambrel_result_gone.message': [
    '服务上已没有这个结果。要重新生成吗？',
    'The service no longer has this result. Generate it again?',
  ],
  'agentError.detail.ambrel_result_gone.guidance': ['重新生成会消耗算力点。', 'Generating again costs points.'],
  'agentError.detail.ambrel_resource_not_found.title': ['找不到 Ambrel 资源', 'Ambrel resource not found'],
  'agentError.detail.ambrel_resource_not_found.message': [
    '所选的 Ambrel 模型、预设或账户资源已不可用。',
    'A selected Ambrel model, preset, or account resource is no longer available.',
  ],
  'agentError.detail.ambrel_resource_not_found.guidance': [
    '刷新可用选项，重新选择当前资源',
    'Refresh the available choices and select a current resource',
  ],
  'agentError.detail.ambrel_resource_limit_exceeded.title': ['已达到 Ambrel 资源上限', 'Ambrel resource limit reached'],
  'agentError.detail.ambrel_resource_limit_exceeded.message': [
    '账户已达到所选资源或功能的上限。',
    'The account has reached a limit for the selected resource or feature.',
  ],
  'agentError.detail.ambrel_resource_limit_exceeded.guidance': [
    '移除或替换受限的资源，或检查账户套餐',
    'Remove or replace the limited resource, or review the account plan',
  ],
  'agentError.detail.ambrel_operation_conflict.title': [
    '已有 Ambrel 操作正在进行',
    'A Ambrel operation is already in progress',
  ],
  'agentError.detail.ambrel_operation_conflict.message': [
    '请求的操作与当前的任务或账户状态冲突。',
    'The requested operation conflicts with the current task or account state.',
  ],
  'agentError.detail.ambrel_operation_conflict.guidance': [
    '完成或检查现有操作后重试',
    'Finish or review the existing operation before retrying',
  ],
  'agentError.detail.ambrel_order_outdated.title': ['内容已有变化，未下单', 'Nothing was ordered'],
  'agentError.detail.ambrel_order_outdated.message': [
    '提出生成之后，节点的内容有了变化。没有下单，也没有消耗算力点。',
    'The card has changed since this was asked for. Nothing was ordered, and nothing was spent.',
  ],
  'agentError.detail.ambrel_order_outdated.guidance': [
    '查看节点；如仍需要，可再次生成',
    'Look at the card, and generate again if you still want to',
  ],
  'agentError.detail.ambrel_trial_unavailable.title': ['试用权益不可用', 'The trial benefit is unavailable'],
  'agentError.detail.ambrel_trial_unavailable.message': [
    '当前的试用权益不可用或已过期。',
    'The current trial benefit is unavailable or has expired.',
  ],
  'agentError.detail.ambrel_trial_unavailable.guidance': [
    '查看你的权益，或选择付费套餐',
    'Review your benefits or choose a paid plan',
  ],
  'agentError.detail.ambrel_trial_batch_not_supported.title': [
    '试用不支持批量生成',
    'Trial use does not support batch generation',
  ],
  'agentError.detail.ambrel_trial_batch_not_supported.message': [
    '这项试用权益每次只能生成一个结果。',
    'This trial benefit can generate only one result at a time.',
  ],
  'agentError.detail.ambrel_trial_batch_not_supported.guidance': [
    '将结果数量设为 1，或使用付费套餐',
    'Set the result count to one, or use a paid plan',
  ],
  'agentError.detail.ambrel_trial_not_applicable.title': [
    '试用不包含这项功能',
    'This feature is not covered by the trial',
  ],
  'agentError.detail.ambrel_trial_not_applicable.message': [
    '所选的 Ambrel 功能无法使用当前的试用权益。',
    'The selected Ambrel feature cannot use the current trial benefit.',
  ],
  'agentError.detail.ambrel_trial_not_applicable.guidance': [
    '选择支持试用的功能，或使用付费套餐',
    'Choose a trial-supported feature or use a paid plan',
  ],
  'agentError.detail.ambrel_invalid_input.title': ['Ambrel 无法使用这个输入', 'Ambrel could not use this input'],
  'agentError.detail.ambrel_invalid_input.message': [
    '所选的模型或功能无法处理当前的参数或素材。',
    'The selected model or feature cannot process the current parameters or materials.',
  ],
  'agentError.detail.ambrel_invalid_input.guidance': [
    '查看模型要求，调整输入后重试',
    'Review the model requirements and adjust the input before retrying',
  ],
  'agentError.detail.ambrel_provider_unavailable.title': [
    'Ambrel 服务暂时不可用',
    'Ambrel service is temporarily unavailable',
  ],
  'agentError.detail.ambrel_provider_unavailable.message': [
    '服务返回了临时或无效的响应。',
    'The service returned a temporary or invalid response.',
  ],
  'agentError.detail.ambrel_provider_unavailable.guidance': [
    '稍等片刻后重试；如果持续出现，请联系 Ambrel 支持',
    'Wait a moment and retry; contact Ambrel support if it continues',
  ],
  'agentError.detail.ambrel_request_failed.title': ['Ambrel 无法完成请求', 'Ambrel could not complete the request'],
  'agentError.detail.ambrel_request_failed.message': [
    '请求被拒绝，当前版本还无法识别原因。',
    'The request was rejected for a reason this version does not recognize yet.',
  ],
  'agentError.detail.ambrel_request_failed.guidance': [
    '检查账户和任务设置后重试，或联系 Ambrel 支持',
    'Review the account and task settings, then retry or contact Ambrel support',
  ],

  'errorScreen.reload': ['重新载入', 'Reload'],

  'runtime.error.operationFailed': ['操作失败', 'The operation failed'],
  'runtime.error.bridgeMissing': [
    '未载入桌面桥接。请通过 Ambrel 桌面应用启动。',
    'The desktop bridge is not loaded. Start the application through Ambrel Desktop.',
  ],
  'runtime.error.workspaceRefresh': ['刷新工作区状态失败', 'Refreshing the Workspace state failed'],
  'runtime.error.agentActivityRefresh': ['刷新 Agent 活动状态失败', 'Refreshing the Agent Activity state failed'],
} as const satisfies MessageFamily;
