; Orvanta.exe: what shortcuts and the taskbar start. The runtime is a console program, and closing its console would end
; the till, so it is started hidden.

!include common.nsh
!include FileFunc.nsh
!insertmacro Describe "Orvanta"
Icon "${ICON}"
SilentInstall silent

!define GW_OWNER 4

; Finds the window of the process in $9, and leaves it in $0. Menus and the like are owned by the window, or not visible.
Function FindProcessWindow
  StrCpy $0 0
  ${Do}
    FindWindow $0 "" "" 0 $0
    System::Call 'user32::GetWindowThreadProcessId(p r0, *i .r1)'
    System::Call 'user32::IsWindowVisible(p r0) i .r2'
    System::Call 'user32::GetWindow(p r0, i ${GW_OWNER}) p .r3'
    ${If} $1 = $9
    ${AndIf} $2 <> 0
    ${AndIf} $3 P= 0
      ${Break}
    ${EndIf}
  ${LoopUntil} $0 P= 0
FunctionEnd

; The window belongs to a browser, whose own button in the taskbar would start that browser when someone pins it.
Function ClaimButton
  ${For} $8 1 20
    Call FindProcessWindow
    ${If} $0 P<> 0
      ${Break}
    ${EndIf}
    Sleep 250
  ${Next}
  System::Call 'shell32::SHGetPropertyStoreForWindow(p r0, g "${IID_IPropertyStore}", *p .r1)'
  ${If} $1 P<> 0
    !insertmacro SetText `${PKEY_AppUserModel_RelaunchCommand}` '"$EXEPATH"'
    !insertmacro SetText `${PKEY_AppUserModel_RelaunchIconResource}` "$EXEDIR\assets\quillmart.ico,0"
    !insertmacro SetText `${PKEY_AppUserModel_RelaunchDisplayNameResource}` "Orvanta"
    !insertmacro SetText `${PKEY_AppUserModel_ID}` "${IDENTITY}"
    ${IPropertyStore::Commit} $1 ""
    ${IUnknown::Release} $1 ""
  ${EndIf}
FunctionEnd

Section
  ; The application itself calls with the process number of its window's browser.
  ${GetParameters} $9
  ${If} $9 > 0
    Call ClaimButton
    Return
  ${EndIf}
  SetOutPath "$EXEDIR"
  ClearErrors
  ; Virus scanners that read encrypted traffic sign it anew, with an authority that only the system's own store holds.
  ExecShell "open" "$EXEDIR\node.exe" '--use-system-ca "$EXEDIR\src\app\start.mjs" --installed' SW_HIDE
  ${If} ${Errors}
    ; Left open behind the installer, it would hold this file, which that must replace.
    MessageBox MB_ICONSTOP|MB_TOPMOST "Orvanta could not start. Install it again: your business data stay as they are."
    SetErrorLevel 1
  ${EndIf}
SectionEnd
