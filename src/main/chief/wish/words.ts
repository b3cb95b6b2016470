/*
 * Turns lists of words in seven languages into one regular expression for each kind, with which
 * wish/index.ts finds what a sentence asks for and where. A list is folded, split at its bars and
 * rewritten: Japanese entries lose their stars and match anywhere, the others get word boundaries,
 * and Arabic ones prefixes as well. This happens once, when the module loads. Entries are source
 * of regular expressions with `*` and `~` as shorthand, not plain words. The result fits folded
 * text, so a caller has to put a message through the same `fold` first.
 */
import { fold } from '../../text/index.ts'

/**
 * Words by which a message tells what it wants, in the languages of English, German, Spanish, French, Portuguese, Japanese
 * and Arabic, a line or more each. `*` stands for any ending, `~` for those with which a verb asks or tells, but not for
 * its past. None of them is looked for in what a model says.
 */
const LISTS = {
  /** A question begins with these, with or without its sign. */
  asks: [
    "what|what's|whats|which|who|who's|whose|whom|where|where's|why|how|how's|when (?:is|are|was|were|do|does|did|will|can|should|has|have)",
    'was|welche|welcher|welches|welchen|welchem|wer|wen|wem|wessen|wo|woher|wohin|wann|warum|wieso|weshalb|wie|wieviel|wieviele|worum|womit|wofur|wozu',
    'que(?=.*[?])|(?:que|q) (?:hora|dia|es|son|significa|hay|tal|tengo|tiempo|opinas|hace|haces|pasa|paso)|xq|pq|cual|cuales|quien|quienes|donde|adonde|por que|como|cuanto|cuanta|cuantos|cuantas|a que|de que|en que|cuando (?:es|son|fue|sera|empieza|termina|hay)',
    "quel|quelle|quels|quelles|qui|que(?=.*[?])|qu'*|quoi|ou|pourquoi|comment|combien|a quelle|a quel|de quoi|c'est quoi|quand (?:est|a|sera|commence|finit)|quand est-ce",
    'qual|quais|quem|o que|que horas|que dia|onde|aonde|por que|porque|quanto|quanta|quantos|quantas|quando (?:e|foi|sera|comeca|termina)',
    '何(?!か)|なに|なん(?:です|の|で|時)|いつ(?!も)|どこ(?!か)|誰(?!か)|だれ|なぜ*|どうして*|どうやって*|どう*|いくつ*|いくら*|どれ*|どの*|どちら*|どっち*|*か(?=[。.\\s]{0,3}$)|*は(?=[。.\\s]{0,3}$)',
    'ما|ماذا|لماذا|متى|اين|كيف|كم|كم*|بكم|من هو|من هي|من هم|من الذي|من كتب|اي|ايهما|ما هي|ما هو|لمن|عم',
  ],
  /** These, too, unless they ask politely for something. */
  asksWhether: [
    "is|are|was|were|does|did|has|isn't|aren't|wasn't|didn't|do (?:you|i|we|they)|have (?:you|i|we|they)|am i|should (?:i|we)|i wonder|i was wondering|i'm wondering|wondering|i'd like to know|i want to know|any idea",
    '(?:lauft|geht|kommt|steht|arbeitet|funktioniert|klappt|dauert|kostet|braucht|fehlt|wird|werden|macht|weiß|kann|schlaft) (?:der|die|das|er|sie|es|man|wir|ihr|jemand|denn|noch|schon)|ist|sind|war|waren|hat|hast|haben (?:wir|sie)|habe ich|bist|gibt es|darf ich|soll ich|sollen wir|weißt du|kennst du|stimmt es',
    'es(?! (?:necesario|hora|mejor|importante|urgente))|son|era|has|ha|hay(?! que)|esta(?! (?:bien|bem|bom|vez|tarea|tarefa|semana|noche|noite|tarde|reuni[oa]\\w*|carpeta|pasta|nota))|estan|eres|tienes|tengo|sabes|conoces|crees (?:que|en)|debo|deberia',
    "est-ce|est-il|as-tu|avez-vous|a-t-*|y a-t-il|es-tu|etes-vous|sais-tu|savez-vous|connais-tu|dois-je|est-ce qu'*",
    'e verdade|estao|tem(?! (?:que|de) )|ha|sera que|voce (?:sabe|conhece|tem|acha)|sabes|devo',
    'هل|ا لديك|اليس',
  ],
  /** Something is asked for in the form of a question. */
  politely: [
    "(?:can|could|would|will|might) (?:you|u|we)|can i (?:get|have)|could i (?:get|have)|i'd like you to|please|pls|plz|kindly|would you mind",
    '(?:kannst|konntest|wurdest|willst|magst) du|(?:konnen|konnten|wurden) (?:sie|wir)|bitte|kannste|konntet ihr',
    'puedes|podrias|puede|podria|podeis|podemos|podriamos|quieres|por favor|porfa|porfavor|te importaria|serias tan amable',
    "peux-tu|pourrais-tu|pouvez-vous|pourriez-vous|peut-on|(?:tu|vous) (?:peux|pourrais|pouvez|pourriez)|s'il (?:te|vous) plait|stp|svp|veux-tu|voudrais-tu",
    'pode|poderia|podes|poderias|podemos|consegue|(?:da|daria) (?:para|pra)|por favor|pfv|se importa',
    '*くれ*|*もらえ*|*もらって*|*ください*|*下さい*|*ほしい*|*欲しい*|*お願い*|*いただけ*|*頂け*|*頼む*|*ちょうだい*',
    'يمكن ان ت*|يمكنك|يمكننا|بامكانك|ممكن|تستطيع|من فضلك|لو سمحت|رجاء|ارجوك|هلا|تقدر',
  ],
  /** The answer is the thing itself. */
  says: [
    'translat*|summari*|sum up|recap|explain*|tell (?:me|us)|describ*|defin*|rephras*|reword*|rewrit*|paraphras*|shorten*|condens*|simplif*|proofread*|polish*|suggest*|recommend*|brainstorm*|compar*|calculat*|convert*|spell|recite*|sing|imagine|pretend|invent*|come up with|think of|say|repeat|list (?:the|all|some|me|my|every|a few|two|three|four|five|ten|\\d+)|outlin*|analy[sz]*|discuss*|elaborat*|pronounce*|punctuat*|rhyme*|teach me|quiz me|help*|name (?:a|an|some|me|one|two|three|four|five|ten|\\d+)|give (?:me|us|a|an|some|one|two|three|five|\\d+)|show me (?:how|what|why|an?|some)|let me know|make up|put (?:this|that|it|these) in*|turn (?:this|that|it|these|my) (?:\\w+ ){0,3}into|remind me (?:what|how|who|why|which|where)|continue (?:the|this|my) (?:story|text|poem|sentence)|hear|understand|speak|see me',
    'ubersetz*|zusammenfass*|zusammenzufassen|fass*|erklar*|erlauter*|erzahl*|beschreib*|definier*|formulier*|umformulier*|umschreib*|nenn*|sag mir|(?:mir|uns) sagen|sagen sie mir|sag was|verrat*|gib mir|geben sie mir|gib uns|zahl*|schlag* (?:mir|uns)|vorschlag*|vorzuschlagen|empfiehl*|empfehl*|vergleich*|berechn*|rechne*|dicht*|reim*|kurz*|korrigier*|verbesser*|vereinfach*|hilf*|helf*|buchstabier*|uberleg dir|denk dir|ausdenken|liste (?:die|alle|mir|drei|funf|\\d+)|umwandeln|wandle|horen|verstehen|sprechen|horst|verstehst|zeig mir,? wie|lies|vorlesen',
    'traduc*|traduz*|resum*|explic*|cuent*|contarme|dime|digame|decirme|describ*|defin*|dame|deme|darme|sugier*|sugerir*|recomiend*|recomend*|propon*|enumer*|nombra*|compara*|calcul*|convierte*|corrig*|correg*|mejor*|reformul*|reescrib*|acort*|simplific*|invent*|imagin*|ayuda*|ensename como|lista (?:los|las|tres|cinco|\\d+)|continua|oirme|escucharme|entender*|hablas|hablar',
    "tradui*|resum*|expliqu*|racont*|dis-*|dites-*|me dire|decri*|defini*|donne-*|donnez-*|donner|sugger*|recommand*|conseill*|propos(?:e|es|er|ez|e-*|ez-*)|enumer*|cite*|cites|compar*|calcul*|converti*|corrig*|amelior*|reformul*|reecri*|raccourci*|simplifi*|invent*|imagin*|aide*|aider|apprends-moi|m'entend*|comprend*|parle*|parler|montre-moi comment|epelle*|liste (?:les|trois|cinq|\\d+)|continue",
    'traduz*|traduc*|resum*|expliqu*|explic*|cont(?:a|e|ar)|conta-*|diga-me|me diga|me diz|diz-me|dizer*|descrev*|defin*|me de|de-me|da-me|me da|dar|dar-*|suger*|sugir*|recomend*|indique|indica|proponh*|propor|enumer*|cite|list[ae] (?:os|as|tres|cinco|\\d+)|compar*|calcul*|convert*|corrij*|corrig*|melhor*|reformul*|reescrev*|encurt*|simplific*|invent*|imagin*|ajud*|ensin*|ouvir|ouve|entend*|fal(?:a|ar|e|as|o)',
    '*訳して*|*語にして*|*訳す*|*翻訳*|*要約*|*まとめて*|*説明*|*解説*|*教えて*|*おしえて*|*言い換え*|*言いかえ*|*考えて*|*挙げて*|*あげて*|*聞かせて*|*話して*|*話をして*|*話を聞かせ*|*紹介して*|*提案*|*おすすめ*|*比較*|*比べて*|*計算して*|*直して*|*短くして*|*簡単にして*|*添削*|*校正*|*答えて*|*聞こえ*|*わかり*|*分かり*|*手伝*|*読んで*|*続けて*',
    'ترجم*|ترجمة|لخص*|تلخيص|اشرح*|شرح|فسر*|تفسير|اخبرني|اخباري|قل لي|قولي لي|احك*|احكي*|صف|وصف|عرف|عرفني|تعريف|اعطني|اعطيني|اعطائي|اقترح*|اوص*|انصح*|اقتراح|اذكر*|عدد|قارن*|مقارنة|احسب*|حساب|حول|صحح*|تصحيح|حسن|تحسين|اعد صياغة|اعادة صياغة|صغ|صياغة|اختصر*|اختصار|بسط|الف|تاليف|ساعدني|مساعدتي|علمني|تسمعني|سماعي|فهمي|تفهمني',
  ],
  /** The same, unless a record is to be written. */
  writes: [
    'write*|draft|drafting|compos*|formulat*|phrase',
    'schreib*|verfass*|entwirf|entwerf*|skizzier*',
    'escrib*|redact*|compon*',
    'ecris|ecrire|ecrivez|redig*|compos*',
    'escrev*|redij*|redig*|compoe*|componha*|compor',
    '*書いて*|*書き*|*書く*',
    'اكتب*|كتابة|حرر|صمم',
  ],
  /** Something is to be there, a text or a record. */
  makes: [
    'make*|create|creating|generate|prepare|produce|do me|build|design|turn|put together|pick|choose|fix|correct|improve|change|adjust|get me|plan',
    'mach*|erstell*|generier*|bereit*|ander*|bastel*|bau*|erzeug*',
    'haz*|hacer*|hagas|crea|crear*|creame|cree|creas|genera*|prepara*|piensa*|cambia*|elabora*|arma',
    'fais*|faire|faites|cree|crees|creer|creez|cree-moi|gener*|prepar*|change*|mets|rends|elabor*',
    'faca*|faz|fazer*|crie*|cria|criar*|gere|gera|gerar*|prepar*|pens*|revis*|mude|muda|deixe|elabor*|monte',
    '*作って*|*作る*|*作成*|*つくって*|*用意して*',
    'انشي*|انشاء|اصنع*|اعمل|حضر|تحضير|جهز|تجهيز|اجعل*|غير|كون|اعد|اعداد',
  ],
  /** Something is to be read or shown. */
  looks: [
    'search*|look (?:up|at|for|into|through)|look|show|show me|read|check|view|display|go to|browse|google|find|find out|open|see (?:if|whether|what)|list my|monitor',
    'such*|zeig*|lies|lese|lesen|schau*|sieh*|nachsehen|nachschauen|offne*|pruf*|google*|find*|recherchier*|informier*',
    'busca*|encuentra*|encontrar*|muestra*|mostrar*|ensena*|lee*|leer|abre*|abrir|mira*|revisa*|consulta*|comprueba*|investig*|averigua*',
    'cherche*|trouve*|montr*|affich*|lis|lire|lisez|ouvr*|regard*|verifi*|consult*|recherch*|renseign*',
    'procur*|pesquis*|busc*|encontr*|ache|mostr*|exib*|leia|le|ler|abra|abre|abrir|olh*|veja|verifi*|consult*|confira|conferir',
    '*検索*|*調べ*|*見せて*|*表示*|*開いて*|*確認*|*見て*|*探して*|*チェックして*',
    'ابحث*|البحث|اعرض*|عرض|ارني|اقرا*|قراءة|افتح*|فتح|تحقق*|راجع*|اطلع*|شوف',
  ],
  /** Something is to be done. */
  does: [
    "hire|recruit|delete|remove|rename|remind|schedule|send|email|mail|text|forward|pass (?:on|it)|transfer|back up|don't forget|save|store|note|record|jot|remember|assign|give|start|run|launch|dispatch|stop|cancel|abort|pause|resume (?:the|it|my|our|all|every\\w*|tasks?|work|\\w+'s)|close|add|set|move|reschedule|postpone|book|reserve|order|buy|pay|call|ask|tell|have|let|invite|archive|restore|install|uninstall|connect|disconnect|switch|activate|deactivate|turn (?:on|off)|turn .{1,60} into (?:an? )?(?:new )?(?:tasks?|projects?|notes?|workflows?|reminders?)|enable|disable|approve|decline|reply|respond|post|publish|upload|download|print|copy|update|write (?:down|to)|put (?!this in|that in|it in|these in)\\w+|log|flag|mark|track|fire|get|bring|go ahead|do (?:it|that|this|so)",
    'stell*|einstell*|einzustellen|engagier*|leg|lege|legst|legen|anlegen|anzulegen|losch*|entfern*|erinner*|schick*|send|sende|senden|sendest|verschick*|verschieb*|verleg*|plan|plane|planen|planst|einplanen|buch|buche|buchen|buchst|reservier*|speicher*|notier*|merk*|trag|trage|tragst|eintragen|fug*|hinzufug*|start|starte|starten|startest|stopp*|beend*|brich|abbrechen|(?:mach|mache|machst|dreh|drehe) (?:[^.,]{1,60} )?(?:an|aus|auf|zu|ab|weg|fertig)(?=\\W*$)|schließ*|benenn*|umbenenn*|weis|weise|weist|zuweis*|ubertrag*|beauftrag*|frag|frage|fragen|lass|lasse|lasst|ruf|rufe|rufst|anrufen|bestell*|kauf|kaufe|kaufen|kaufst|kundig*|sag (?!mir|was|mal)\\w+|storniere*|installier*|verbind*|setz|setze|setzt|setzen|aktivier*|schalt*|druck*|lad|lade|ladst|laden|kopier*|archivier*|bezahl*|uberweis*|schreib* (?:dir |mir |das )?auf|aufschreiben|nimm|gib (?!mir|uns)\\w+|leite|weiterleiten|soll|sollte|sollen',
    'contrat~|borr~|elimin~|recuerda*|recuerdas|recuerde*|recordar*|acuerdate|mand~|envi~|muev~|mover|aplaz~|pospon*|cancel~|program~|agend~|reserv~|apunt~|anot~|guard~|anad~|añad~|agreg~|asign~|inici~|arranc~|deten*|detener|cierr~|cerrar|renombr~|pid~|pidele|pedir*|dile|avis~|llam~|compr~|instal~|conect~|activ~|desactiv~|pon|ponme|pones|poner|pase|pasa|pasale|que otto|quiero que|necesito que|escribele|ejecut~|encarg~|ocup~|transmit*|cambiale|ponle|public~|sub~|descarg~|imprim~',
    "embauch~|recrut~|engag~|supprim~|effac~|rappell~|rappelle-*|rappeler|envoie*|envoies|envoyer*|envoyez*|transfer~|transmet*|occup*|deplac~|report~|decal~|annul~|planifi~|programm~|reserv~|note|notes|noter|notez|note-*|enregistr~|sauvegard~|ajout~|assign~|attribu~|confi~|lanc~|demarr~|commenc~|arret~|ferm~|renomm~|demand~|appell~|appeler|achet~|command~|install~|connect~|activ~|desactiv~|mets-*|mets(?=.{1,80} dans )|mettre|inscri*|previen*|dis a|j'aimerais que|je voudrais que|je veux que|il faut que|publi~|telecharg~|imprim~|execut~",
    'contrat~|apag~|apague*|exclu*|elimin~|delet~|lembr~|lembre-*|lembra-*|mand~|envi~|envie*|mov~|mova|adi~|adie|remarc~|remarque|cancel~|agend~|program~|marc~|marque|reserv~|anot~|guard~|salv~|adicion~|acrescent~|atribu*|inici~|comec~|comece|par~|fech~|feche|renome*|peca*|pedir|avis~|ligue|liga|ligar|compr~|instal~|conect~|ativ~|desativ~|coloc~|coloque|ponha|quero que|preciso que|gostaria que|execut~|rode|rodar|public~|publique|baix~|imprim~|imprima|deleg~|cuid~|transmit*|pode fazer|encarregue',
    '*送って*|*送信*|*送る*|*削除*|*消して*|*追加*|*登録*|*雇って*|*雇用*|*採用*|*リマインド*|*思い出させ*|*知らせて*|*通知して*|*予約*|*移動*|*移して*|*ずらして*|*変更*|*変えて*|*キャンセル*|*取り消*|*保存*|*メモ*|*覚えて*|*記録*|*閉じて*|*始めて*|*開始*|*起動*|*止めて*|*停止*|*中止*|*頼んで*|*依頼*|*伝えて*|*任せ*|*割り当て*|*買って*|*注文*|*電話して*|*設定*|*セット*|*入れて*|*実行*|*スケジュール*|*招待*|*担当*|*やらせて*|*やって*|*任せて*|*必要*',
    'ذكرني|ذكريني|تذكيري|تذكرني|احذف*|حذف|امسح|مسح|وظف*|توظيف|ارسل*|ارسال|ابعث|انقل*|نقل|اجل|تاجيل|الغ|الغي|الغاء|جدول|جدولة|احجز*|حجز|سجل*|تسجيل|احفظ*|حفظ|اضف*|اضافة|عين*|تعيين|كلف|تكليف|ابدا|بدء|شغل|تشغيل|اوقف*|ايقاف|اغلق|اعد تسمية|سم|اطلب*|اتصل*|الاتصال|اشتر*|شراء|دون|تدوين|اريد ان|اريدك ان|اريد من|اجعل اوتو|ادفع|ادع|دعوة|خصص|حدد|ضع|فعل|تفعيل|دع|خلي|خل|تذكر|احتاج|نفذ|انشر|نشر',
  ],
  /** What is made of words. */
  texts: [
    'poem*|limerick*|haiku*|sonnet*|rhyme*|verse*|song*|lyrics|story|stories|tale*|joke*|riddle*|pun|puns|slogan*|tagline*|headline*|caption*|sentence*|phrase*|paragraph*|text|texts|essay*|article*|summary|outline*|bullet*|list|lists|synonym*|word|words|example*|idea*|suggestion*|recipe*|speech*|toast*|greeting*|letter*|email*|e-mail*|mail|message*|description*|definition*|explanation*|translation*|grammar|spelling|tone|wording|typos|(?:name|title)s? for|quiz|pros and cons|comparison*|table of',
    'gedicht*|*gedicht|limerick*|reim*|lied*|geschichte|geschichten|*geschichte|marchen|witz*|ratsel*|slogan*|spruch*|*spruch|uberschrift*|satz|satze|*satz|absatz|absatze|text|texte|*text|aufsatz*|artikel|zusammenfassung*|gliederung*|stichpunkt*|liste|*liste|synonym*|wort|worter|*wort|beispiel*|idee|ideen|vorschlag*|rezept*|rede|gruß*|brief*|*brief|mail|mails|*mail|nachricht*|beschreibung*|erklarung*|ubersetzung*|grammatik|rechtschreibung|ton|namen fur|titel fur|vergleich*|tabelle',
    'poema*|rima|rimas|soneto*|cancion*|cuento*|historia*|chiste*|adivinanza*|eslogan*|lema*|titular*|frase*|oracion*|parrafo*|texto*|ensayo*|articulo*|resumen*|esquema*|lista*|sinonimo*|palabra*|ejemplo*|idea*|sugerencia*|receta*|discurso*|brindis|saludo*|carta*|correo*|mensaje*|descripcion*|traduccion*|gramatica|ortografia|tono|(?:nombre|titulo)s? para|comparacion|tabla',
    'poeme*|rime|rimes|sonnet*|chanson*|histoire*|conte|contes|blague*|devinette*|accroche*|phrase*|paragraphe*|texte*|redaction*|article*|resume*|liste*|synonyme*|mot|mots|exemple*|idee*|suggestion*|recette*|discours|lettre*|courriel*|description*|traduction*|grammaire|orthographe|ton|(?:nom|titre)s? pour|tableau|comparaison',
    'haicai*|haikai*|limerique*|cancao|cancoes|conto*|piada*|adivinha*|paragrafo*|redacao|artigo*|resumo*|esboco*|palavra*|exemplo*|ideia*|sugestao|sugestoes|receita*|discurso*|brinde*|saudacao|mensagem|mensagens|descricao|traducao|gramatica|tom|(?:nome|titulo)s? para|tabela|comparacao',
    '*俳句*|*短歌*|*詩*|*物語*|*お話*|*ジョーク*|*冗談*|*なぞなぞ*|*キャッチコピー*|*キャッチフレーズ*|*スローガン*|*見出し*|(?<!注)文|*段落*|*記事*|*リスト*|*一覧*|*例*|*アイデア*|*案*|*レシピ*|*スピーチ*|*挨拶*|*手紙*|*メール*|*メッセージ*|*歌詞*|*ダジャレ*|*表を*|*クイズ*',
    'قصيدة|قصائد|شعر*|هايكو|اغنية|قصة|قصص|حكاية|نكتة|لغز|شعار*|عنوان*|جملة|جمل|الجملة|فقرة|الفقرة|نص*|النص|مقال*|ملخص*|قائمة|مرادف*|كلمة|كلمات|مثال*|امثلة|فكرة|افكار*|وصفة|خطاب*|كلمة ترحيب|رسالة|بريد*|اسم ل*|اسماء|جدول مقارنة',
  ],
  /** How a text is to be, which the user has before them. */
  manners: [
    '(?:short|long|simpl|friendli|funni|clear|warm|polit|nic)er|(?:more|less) (?:formal|polite|friendly|casual|personal|concise|detailed|funny|professional|serious)|in (?:english|german|spanish|french|portuguese|japanese|arabic|italian|dutch|chinese)',
    'kurzer|langer|einfacher|freundlicher|lustiger|klarer|hoflicher|formeller|lockerer|sachlicher|(?:auf|ins) (?:englisch|deutsch|spanisch|franzosisch|portugiesisch|japanisch|arabisch|italienisch)\\w{0,4}',
    '(?:mas|menos) (?:cort|larg|simpl|sencill|amabl|formal|clar|divertid|brev)\\w{0,4}|en (?:ingles|aleman|espanol|frances|portugues|japones|arabe|italiano)',
    '(?:plus|moins) (?:court|long|simple|aimable|poli|formel|clair|drole|bref)\\w{0,4}|en (?:anglais|allemand|espagnol|francais|portugais|japonais|arabe|italien)',
    '(?:mais|menos) (?:curt|long|simples|amig|formal|clar|divertid|brev)\\w{0,4}|em (?:ingles|alemao|espanhol|frances|portugues|japones|arabe|italiano)',
    '*短く*|*長く*|*丁寧に*|*やさしく*|*語で*',
    'اقصر|اطول|ابسط|اوضح|الطف|اكثر رسمية|بالانجليزية|بالعربية|بالفرنسية|بالالمانية|بالاسبانية',
  ],
  /** Points to a text that follows. */
  thisText: [
    'this|these|the following|following',
    'das|dies|diese*|folgende*',
    'esto|este|esta|estos|estas|lo siguiente|siguiente',
    'ceci|cela|ce|cet|cette|ces|suivant*',
    'isto|isso|este|esta|esse|essa|seguinte',
    '*これ*|*この*|*次の*|*以下の*',
    'هذا|هذه|التالي|التالية|ما يلي',
  ],
  /** What this application keeps, or the user's calendar and files do. */
  records: [
    'project*|client*|customer*|agent*|task*|note|notes|reminder*|workflow*|meeting*|appointment*|calendar*|event*|alarm*|timer*|invoice*|folder*|file*|account*|connection*|provider*|backup*|to-do*|todo*',
    'projekt*|kunde*|kundin*|mitarbeiter*|aufgabe*|notiz*|erinnerung*|ablauf*|besprechung*|termin*|kalender*|wecker*|rechnung*|ordner*|datei*|konto*|verbindung*|anbieter*|sicherung*',
    'proyecto*|cliente*|agente*|tarea*|nota|notas|recordatorio*|flujo*|reunion*|cita|citas|calendario*|evento*|alarma*|factura*|carpeta*|archivo*|cuenta*',
    'projet*|tache*|rappel|rappels|flux|reunion*|rendez-vous|calendrier*|agenda|evenement*|alarme*|facture*|dossier*|fichier*|compte',
    'projeto*|tarefa*|lembrete*|fluxo*|reuniao|reunioes|compromisso*|evento*|fatura*|pasta*|arquivo*|conta|contas',
    '*プロジェクト*|*顧客*|*クライアント*|*エージェント*|*タスク*|*ノート*|*リマインダー*|*ワークフロー*|*会議*|*予定*|*カレンダー*|*アラーム*|*タイマー*|*請求書*|*フォルダ*|*ファイル*',
    'مشروع*|المشروع|عميل*|وكيل*|مهمة|المهمة|ملاحظة|تذكير*|سير عمل|اجتماع*|موعد*|تقويم*|منبه*|فاتورة|مجلد*|ملف*|حساب',
  ],
  /** One says these without wanting anything. */
  greets: [
    "hi|hello|hey|good (?:morning|afternoon|evening|night|job|work)|morning|thank*|thx|ty|cheers|bye|goodbye|see you|great|perfect|nice|cool|awesome|well done|all right|alright|got it|wonderful|lovely|never mind|you're welcome|(?:that's|that was|it's) (?:very |really |so )?(?:great|good|nice|perfect|awesome|amazing|wonderful|lovely|helpful|cool|kind)",
    'hallo|moin|servus|guten|gute nacht|danke*|vielen dank|tschuss|alles klar|super|prima|toll|klasse|perfekt|schon|bis morgen|bis spater|gut gemacht|na|das (?:ist|war) (?:sehr |wirklich |echt )?(?:gut|super|toll|schon|prima|klasse|perfekt|nett|lieb)',
    'hola|buen|buenos|buenas|buen dia|gracias|muchas gracias|adios|hasta|genial|perfecto|estupendo|bien hecho|que bien|(?:esta|quedo) (?:muy )?(?:bien|genial|perfecto)',
    "bonjour|bonsoir|salut|coucou|merci*|au revoir|bien joue|bien|bonne|parfait|genial|bravo|a demain|super|c'est (?:tres |vraiment )?(?:bien|super|parfait|gentil|genial)",
    'oi|ola|bom dia|bom trabalho|boa|boas|obrigad*|muito obrigad*|valeu|tchau|otimo|perfeito|que bom|ate|(?:ficou|esta) (?:muito )?(?:bom|otimo|lindo|perfeito)',
    'おはよう*|こんにちは*|こんばんは*|ありがとう*|どうも*|さようなら*|お疲れ*|おやすみ*|了解*|いいね*|素晴らしい*|すごい*|はじめまして*',
    'مرحبا*|اهلا*|السلام*|صباح|مساء|شكرا*|وداعا|مع السلامة|عمل رائع|احسنت|ممتاز|رائع|تصبح*',
  ],
} as const

/** Of the folded text. Classes of Unicode would take a second to compile. */
const LETTER = '[a-z0-9ß-ɏؠ-ۿ]'
/**
 * Stands in for `~`: an ending of the verb, then a pronoun with or without a hyphen, both
 * optional. `guard~` fits "guarda" (guard + a), "guardar" (guard + ar), "guardame" (guard + a +
 * me) and "guarda-o" (guard + a + -o). "guardado" fails: no pronoun begins with the "d" behind
 * "guarda", and a match may not end before a letter. `guard*` would take it, and talk of something
 * already saved would count as a request to save. At most one pronoun fits, so a form with two
 * needs an entry of its own.
 */
const ENDINGS = '(?:a|as|ar|e|es|er|ez|en|em|ir|i|is)?(?:-?(?:me|lo|la|le|nos|los|las|o|moi|lui|nous))?'
/** Behind one stands no verb; the "du" of "kannst du" is none. */
const ARTICLE = '\\b(?:the|an?|my|your|eine?n?|meine?n?|une?|una|el|(?<!st )du|mon|ma|mi|uma?|meu|minha) '

/**
 * Follows from the keys of the lists, so a new list is a new kind without a change here, and a
 * misspelt kind in wish/index.ts doesn't compile. A new kind of verb takes more than its list: it
 * has to be named in `VERBS` below, or it will match nouns behind an article, and in the `VERBS`
 * of wish/index.ts, or `wishOfSentence` won't look for it among the verbs.
 */
export type WordKind = keyof typeof LISTS

/**
 * The kinds for which an article rules a match out: "call" is something to do in "call Ada", but
 * not in "the call". Kinds such as `texts` and `records` are left out, since an article is just
 * what one expects before "letter" or "project". The order has no meaning here, unlike in the
 * array of the same name in wish/index.ts. `satisfies` checks the names, while the wider type lets
 * `includes` take the plain string that `asPattern` is given.
 */
const VERBS: readonly string[] = ['says', 'writes', 'makes', 'looks', 'does'] satisfies WordKind[]

/** Japanese is written without blanks, in which words could begin and end. */
const isJapanese = (word: string) => /[\u3040-\u30ff\u4e00-\u9fff]/.test(word)
/**
 * One Arabic character is enough. It is asked of each entry and not of a whole list, because the
 * languages are mixed once the lists are split. It has to see the entry as it stands in the list:
 * `withEndings` puts `LETTER` into it, whose range takes in Arabic letters, so that even
 * "translat*" would pass as Arabic afterwards.
 */
const isArabic = (word: string) => /[\u0600-\u06ff]/.test(word)

/**
 * Turns the shorthand into source of a regular expression. A star at the end of an entry, or
 * before a blank, takes further letters and hyphens: `translat*` fits "translate" and
 * "translation". One at the start takes letters only: `*gedicht` fits "liebesgedicht". Other stars
 * remain quantifiers, as in `every\w*` within brackets, where a bar follows, or directly behind a
 * closing bracket. So an entry can't end in `\w*` and mean the quantifier; `\w+` or `\w{0,4}` is
 * left as it is.
 */
const withEndings = (word: string) =>
  word
    .replace(/(?<=[^\s)\]])\*(?=$|\s)/g, `(?:${LETTER}|-)*`)
    .replace(/^\*/, `${LETTER}*`)
    .replaceAll('~', ENDINGS)

/** "Explain" and "that you explain" differ in their first letter, and "and" is written together with what follows. */
const inArabic = (word: string) => `و?ف?(?:${word}|ت${word.replace(/^ا/, '')})`

/**
 * Builds the expression for one kind. A bar separates entries unless a closing bracket follows it
 * with no opening one between. In "who|when (?:is|are)" the first bar meets "(" and splits, while
 * the second meets ")" and stays, which gives "who" and "when (?:is|are)". An alternative in
 * brackets therefore can't be followed by a further bracket inside the same group: its bar would
 * split the entry in the middle. A bar at the end of a list would add an empty entry, which
 * matches between any two characters that aren't letters.
 */
function asPattern(kind: string, lists: readonly string[]): RegExp {
  // Bars inside of brackets belong to one word.
  const words = lists.flatMap(list => fold(list).split(/\|(?![^(]*\))/))
  // Drops the stars altogether: with no blanks to mark a word, `*翻訳*` simply becomes 翻訳 and is
  // found in the middle of これを翻訳して. These entries don't go through `withEndings`, which would
  // leave the star behind the lookahead of `*か(?=…)*` standing as a quantifier. For the same
  // reason a star can't serve as a quantifier in a Japanese entry; `?` and `{0,3}` can.
  const japanese = words.filter(isJapanese).map(word => word.replaceAll('*', ''))
  // The endings have to come before the Arabic forms. `inArabic` writes the entry twice, with a
  // bar and a bracket behind, and a star that no longer stands at the end wouldn't be recognised
  // by `withEndings`. In this order `اشرح*` first gets its open ending and then becomes a choice
  // of two, اشرح and تشرح, each with that ending and with an optional و or ف in front.
  const others = words
    .filter(word => !isJapanese(word))
    .map(word => (isArabic(word) ? inArabic(withEndings(word)) : withEndings(word)))
  // What may not stand directly before a match. A letter there means that the match would begin
  // inside a word: "pay" isn't found in "repay". For verbs an article and its blank count as well,
  // so "my call" yields nothing, but "call my client" does. The article has to be the very next
  // word to the left. Both alternatives stand bare because they end up inside one lookbehind,
  // whose bar applies to the whole of it.
  const before = VERBS.includes(kind) ? `${LETTER}|${ARTICLE}` : LETTER
  // The group around the entries makes both boundaries hold for each of them; without it they
  // would bind only the first and the last. "add" isn't found in "address", as a letter follows.
  // At one position the first entry that fits wins, not the longest: "look (?:up|…)" stands before
  // "look", so "look up" counts 7 characters instead of 4, and `places` prefers the longer of two
  // kinds at the same index. A list needs at least one entry that isn't Japanese, or the group
  // would be empty and match nothing at all as if it were a word.
  return new RegExp([`(?<!${before})(?:${others.join('|')})(?!${LETTER})`, ...japanese].join('|'), 'g')
}

/**
 * Compiled on import, so a malformed entry throws then and not at some later message. The
 * expressions are shared and carry the `g` flag, which `matchAll` demands. `search` and
 * `matchAll`, as wish/index.ts uses them, leave `lastIndex` as it was; `test` or `exec` would move
 * it, and the next call would start in the middle of another sentence. There is no `i` flag
 * either, so case is left to `fold`. The cast gives back the names of the kinds, which
 * `Object.fromEntries` widens to strings.
 */
export const WORDS = Object.fromEntries(
  Object.entries(LISTS).map(([kind, lists]) => [kind, asPattern(kind, lists)]),
) as Readonly<Record<WordKind, RegExp>>
